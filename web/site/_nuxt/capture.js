// Quick capture: a small window to write something down in, from any program.
import { followWiki } from './bridge.js';
import { changeOwner, drafts, owner, readDraft } from './drafts.js';
import { element } from './markdown.js';
import { takeWriting } from './writing.js';

const [form] = document.forms;
let isDone = false; // a note is saved, and no other one begun
let closing;

// The last note that wasn't saved, perhaps because the window was closed too early.
function offerLast() {
  const last = drafts().find(({ id }) => !readDraft(id).title);
  return last ? element('a', [`Go on with “${last.title}”`], { href: `#${last.id}`, onclick: goOn }) : '';
}

function goOn(event) {
  event.preventDefault(); // only windows without a history may close themselves
  history.replaceState(null, '', event.target.hash);
  show();
}

const writing = takeWriting(form, {
  notes: true,
  whenEmpty: () => (isDone ? 'Saved to your wiki' : offerLast()),
  saved() {
    isDone = !form.capture.value;
    closeSoon();
    show();
  },
});
followWiki((told) => {
  if (!owner() || !form.capture.value.trim()) changeOwner(told); // a note that is being written stays whose it is
  writing.update(told);
});

// Each window begins a note. Its number is kept in the address, for when the page is loaded anew.
function show() {
  writing.show(location.hash.slice(1));
  form.capture.focus();
}
function begin() {
  history.replaceState(null, '', `#${Date.now()}`);
  show();
}
location.hash ? show() : begin();

// The next note may begin with any key, also with those that open this window, or with a click that brings it back.
// Else the window goes, at the latest once its user has left it.
const stay = () => clearTimeout(closing);
function closeSoon() {
  stay();
  if (isDone) closing = setTimeout(() => window.close(), 900);
}
form.addEventListener('input', () => {
  isDone = false;
  stay();
});
addEventListener('keydown', stay);
addEventListener('focus', stay);
addEventListener('blur', closeSoon);
addEventListener('keydown', (event) => {
  if (event.key !== 'Escape' || event.isComposing) return;
  window.close(); // what is written stays
  if (window.closed) begin(); // whoever wants to write again right now keeps the window
});
