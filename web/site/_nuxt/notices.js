// What people should know while they read, in a line below the document for each subject.
import { element } from './markdown.js';

const notices = document.getElementById('notices');
const shown = new Map(); // subject -> its text, also after somebody has closed it

// Without a text the subject's line goes. `detail` is what a program has said.
export function notice(subject, text = '', { error = false, detail = '', action, act } = {}) {
  if ((shown.get(subject) ?? '') === text + detail) return;
  shown.set(subject, text + detail);
  notices.querySelector(`[data-subject=${subject}]`)?.remove();
  if (!text) return;
  const close = element('button', ['×'], { type: 'button', className: 'close', ariaLabel: 'Close' });
  const content = detail ? [text, element('code', [detail])] : [text];
  const line = element('div', [element('p', content)], { className: error ? 'error' : '', role: error ? 'alert' : 'status' });
  if (action) line.append(element('button', [action], { type: 'button', onclick: act }));
  close.onclick = () => line.remove();
  line.append(close);
  line.dataset.subject = subject;
  notices.prepend(line); // where large text leaves no room for all, the last one is seen
}
