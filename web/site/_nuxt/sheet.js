// A new document, written where others are read.
import { drafts } from './drafts.js';
import { notice } from './notices.js';
import { open } from './page.js';
import { draftID, isWriting, leave, visit } from './places.js';
import { chosenSpace } from './spaces.js';
import { takeWriting } from './writing.js';

const sheet = document.getElementById('sheet');
const title = document.getElementById('title');
const text = document.getElementById('text');
const space = document.getElementById('space');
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

function fitTitle() {
  title.style.height = 'auto';
  title.style.height = `${title.scrollHeight}px`;
}

function show() {
  const made = documents.get(draftID());
  if (made && !drafts().some(({ id }) => id === draftID())) return visit(made, { instead: true }); // on the way back
  sheet.hidden = !isWriting();
  if (sheet.hidden) return;
  draft = draftID() ?? `${Date.now()}`;
  writing.show(draft);
  fitTitle();
  if (!history.state?.glance) (title.value || text.value ? text : title).focus();
}

// From its first letter on a draft has an address of its own, and the next "New document" begins another one.
function settle() {
  if (location.pathname === '/new') history.replaceState(history.state, '', `/drafts/${draft}`);
}

sheet.addEventListener('input', settle, { capture: true }); // before others look where they are
title.addEventListener('input', () => {
  if (title.value.includes('\n')) title.value = title.value.replace(/\s*\n\s*/g, ' ');
  fitTitle();
});
title.addEventListener('keydown', (event) => {
  if (event.key !== 'Enter' || event.isComposing || event.ctrlKey || event.metaKey) return;
  event.preventDefault();
  text.focus();
});
sheet.addEventListener('keydown', (event) => {
  if (event.key === 'Escape' && !event.isComposing) leave();
});

// Where it will belong.
const nameSpace = () => {
  const [{ value, text }] = space.selectedOptions;
  sheet.querySelector('button.main').textContent = value ? `Save in ${text}` : 'Save';
};
space.addEventListener('change', nameSpace);

addEventListener('visit', show);
show();
