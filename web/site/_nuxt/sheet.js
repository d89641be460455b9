// A new document, written where others are read.
import { drafts, dropDraft, keepDraft, readDraft, titleAndText } from './drafts.js';
import { notice } from './notices.js';
import { open } from './page.js';
import { draftID, isWriting, visit } from './places.js';
import { chosenSpace } from './spaces.js';
import { takeWriting } from './writing.js';

const sheet = document.getElementById('sheet');
const space = document.getElementById('space');
const parts = sheet.elements; // `title` and `text`, which each draft has anew
const documents = new Map(); // the addresses of what drafts have become, by their numbers
let draft; // the number of the one that is shown

const writing = takeWriting(sheet, {
  space: chosenSpace,
  saved(number, id, name) {
    const path = `/documents/${id}`;
    documents.set(number, path);
    if (number === draftID()) open(path, { instead: true });
    else notice('saved', `“${name}” is in your wiki.`, { action: 'Open', act: () => open(path) });
  },
});

export const updateSheet = writing.update; // for each change in the state of the wiki

// Nobody is asked, as it can be taken back.
sheet.querySelector('.discard').addEventListener('click', () => {
  const [id, discarded] = [draft, readDraft(draft)];
  const undo = () => {
    keepDraft(id, discarded);
    notice('discarded');
    open(`/drafts/${id}`);
  };
  dropDraft(id);
  visit('/', { instead: true });
  notice('discarded'); // another one may have had the same title
  notice('discarded', `“${titleAndText(discarded)[0]}” is discarded.`, { action: 'Undo', act: undo });
});

// Only a new line changes the height, and one more letter takes none away.
let fitted; // the length of the title that it fits
function fitTitle() {
  const { title } = parts;
  if (title.value.length !== fitted + 1) title.style.height = '';
  if (title.scrollHeight > title.clientHeight) title.style.height = `${title.scrollHeight}px`;
  fitted = title.value.length;
}
addEventListener('resize', () => {
  fitted = Infinity;
  fitTitle();
});

function show() {
  const made = documents.get(draftID());
  if (made && !drafts().some(({ id }) => id === draftID())) return visit(made, { instead: true }); // on the way back
  sheet.hidden = !isWriting();
  if (sheet.hidden) return;
  draft = draftID() ?? `${Date.now()}`;
  writing.show(draft);
  fitted = Infinity;
  fitTitle();
  if (!history.state?.glance) (parts.title.value || parts.text.value ? parts.text : parts.title).focus();
}

// From its first letter on a draft has an address of its own, and the next "New document" begins another one. Others
// look later where they are and what is written.
sheet.addEventListener('input', ({ target }) => {
  if (location.pathname === '/new') history.replaceState(history.state, '', `/drafts/${draft}`);
  if (target !== parts.title) return;
  if (target.value.includes('\n')) target.value = target.value.replace(/\s*\n\s*/g, ' ');
  fitTitle();
}, { capture: true });
// Several lines are pasted into the text while there is none. The first one becomes the title, unless it has one.
sheet.addEventListener('paste', (event) => {
  const pasted = event.clipboardData.getData('text/plain');
  if (event.target !== parts.title || !pasted.includes('\n')) return;
  if (pasted.trim().includes('\n') && !parts.text.value) return parts.text.focus();
  event.preventDefault();
  document.execCommand('insertText', false, pasted.replace(/\s*\n\s*/g, ' ')); // which can be taken back
});
sheet.addEventListener('keydown', (event) => {
  const { key, target, isComposing, ctrlKey, metaKey } = event;
  if (key !== 'Enter' || target !== parts.title || isComposing || ctrlKey || metaKey) return;
  event.preventDefault();
  parts.text.focus();
});

// Where it will belong.
const nameSpace = () => {
  const [{ value, text }] = space.selectedOptions;
  sheet.querySelector('button.main').textContent = value ? `Save in ${text}` : 'Save';
};
space.addEventListener('change', nameSpace);

addEventListener('visit', show);
show();
