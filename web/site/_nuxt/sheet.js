// A new document, written where others are read.
import { draftID, isWriting, leave, visit } from './places.js';
import { notice } from './notices.js';
import { chosenSpace } from './spaces.js';
import { takeWriting } from './writing.js';

const sheet = document.getElementById('sheet');
const title = document.getElementById('title');
const text = document.getElementById('text');
const space = document.getElementById('space');
let draft; // the number of the one that is shown

const writing = takeWriting(sheet, {
  space: chosenSpace,
  saved(number, id, name) {
    const path = `/documents/${id}`;
    if (number === draftID()) visit(path, { instead: true });
    else notice('saved', `“${name}” is in your wiki.`, { action: 'Open', act: () => visit(path) });
  },
});

export const updateSheet = writing.update; // for each change in the state of the wiki

function fitTitle() {
  title.style.height = 'auto';
  title.style.height = `${title.scrollHeight}px`;
}

function show() {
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
