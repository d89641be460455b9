// What people write is kept on this computer with every key, and goes only when the wiki has it.
import { runTool, showFolderOf } from './bridge.js';
import { element } from './markdown.js';
import { plainly } from './words.js';

const keyOf = (field) => `pelora.${field.id}`;

const isKept = (field) => field.value === (localStorage.getItem(keyOf(field)) ?? '');

// Fills a field with what was written in it last. Two windows with the same one show the same.
function keep(field, changed) {
  field.value = localStorage.getItem(keyOf(field)) ?? '';
  field.addEventListener('input', () => {
    try {
      if (field.value) localStorage.setItem(keyOf(field), field.value);
      else localStorage.removeItem(keyOf(field));
    } catch {
      // There is no room for so much, and isKept() tells.
    }
    changed();
  });
  addEventListener('storage', ({ key, newValue }) => {
    if (key !== keyOf(field)) return;
    field.value = newValue ?? '';
    changed();
  });
}

// Markdown would join the lines of a paragraph. Code stays as it is.
const withLineBreaks = (text) =>
  text.replace(/^```[^]*?(?:^```$|(?![^]))|(\S)[ \t]*\n(?=.*\S)/gm, (all, end) => (end ? `${end}  \n` : all));

// The first line of a text is its title, with or without Markdown's mark for it.
export function takeTitle(text) {
  const [title, ...rest] = text.trim().split('\n');
  return [title.replace(/^#+\s+/, ''), rest.join('\n').trim()];
}

// Of the document that is being written in the main window; empty when none is.
export function draftTitle() {
  const [title, text] = ['pelora.title', 'pelora.text'].map((key) => localStorage.getItem(key) ?? '');
  return title.trim() || takeTitle(text)[0];
}

// Whether there is a text that the wiki doesn't have, here or in Quick capture.
export const hasDraft = () => Boolean(draftTitle() || localStorage.getItem('pelora.capture')?.trim());

// Lets people write in a form and save that as a new document. `compose` gives its title and text, and `saved` is
// told its number and title. Gives a function that wants to know of each change in the state of the wiki.
export function takeWriting(form, { compose, saved }) {
  const fields = [...form.querySelectorAll('textarea')];
  const [button, note, advice] = ['button', '.kept', '.advice'].map((part) => form.querySelector(part));
  let saving = false;

  const tell = (text, failed = false) => {
    note.textContent = text;
    note.classList.toggle('error', failed);
  };
  const update = () => {
    const written = fields.some(({ value }) => value.trim());
    button.disabled = saving || !written;
    if (fields.every(isKept)) tell(written ? 'Kept on this computer' : '');
    else tell('This is too long to be kept here. Please save it soon.', true);
  };
  const hold = (on) => {
    saving = on;
    for (const field of fields) field.readOnly = on;
    update();
  };

  async function save(event) {
    event?.preventDefault();
    if (button.disabled || button.hidden) return;
    const [title, text] = compose();
    const sent = fields.map(({ value }) => value);
    hold(true);
    tell('Saving');
    try {
      const { _meta } = await runTool('pelora_create_document', { title, markdown: withLineBreaks(text) });
      for (const [index, field] of fields.entries()) {
        if (field.value !== sent[index]) continue; // somebody has gone on in another window
        field.value = '';
        localStorage.removeItem(keyOf(field));
      }
      hold(false);
      saved(_meta.id, title);
    } catch (error) {
      hold(false);
      tell(`${plainly(error)} Your text stays here.`, true);
    }
  }

  for (const field of fields) keep(field, update);
  update();
  form.addEventListener('submit', save);
  form.addEventListener('keydown', (event) => {
    if (['Enter', 's'].includes(event.key) && (event.ctrlKey || event.metaKey)) save(event);
  });

  return ({ write_enabled: enabled, config_file: file }) => {
    if (!file) return; // no bridge: it was known before, or will be soon
    button.hidden = !enabled;
    advice.hidden = enabled;
    const [setting, path] = ['"write_enabled": true', file].map((part) => element('code', [part]));
    const rule = 'Saving to the wiki is switched off on this computer. To allow it, set ';
    const onclick = () => showFolderOf(file).catch((error) => tell(plainly(error), true));
    const show = element('button', ['Show the file'], { type: 'button', onclick });
    advice.replaceChildren(element('span', [rule, setting, ' in ', path, '.']), show);
  };
}
