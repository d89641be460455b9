// A new document, written where others are read.
import { takeTitle, takeWriting } from './drafts.js';
import { isWriting, leave, visit } from './places.js';
import { notice } from './notices.js';

const sheet = document.getElementById('sheet');
const title = document.getElementById('title');
const text = document.getElementById('text');

function fitTitle() {
  title.style.height = 'auto';
  title.style.height = `${title.scrollHeight}px`;
}

function show() {
  sheet.hidden = !isWriting();
  if (sheet.hidden) return;
  fitTitle();
  if (!history.state?.glance) (title.value ? text : title).focus();
}

// For each change in the state of the wiki.
export const updateSheet = takeWriting(sheet, {
  compose: () => (title.value.trim() ? [title.value.trim(), text.value.trim()] : takeTitle(text.value)),
  saved: (id, name) => {
    const path = `/documents/${id}`;
    if (isWriting()) visit(path, { instead: true });
    else notice('saved', `“${name}” is in your wiki.`, { action: 'Open', act: () => visit(path) });
  },
});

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
addEventListener('visit', show);
show();
