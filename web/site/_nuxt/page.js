// The document that is being read.
import { asWritten, writtenType } from './as_written.js';
import { runTool } from './bridge.js';
import { owner } from './drafts.js';
import { element, renderMarkdown } from './markdown.js';
import { arrive, documentID, isWriting, visit } from './places.js';
import { originOf } from './spaces.js';
import { plainly } from './words.js';

let page = document.getElementById('page');
const reading = document.getElementById('reading');
let shown = ''; // what the bridge told of the document on the screen; empty after a failure
let wanted = ''; // the address of the document that gets the keys once it is shown
let turn = 0; // counts what has been asked for: only the last one is shown

const site = () => /^https?:\/\/[^/]+/.exec(owner())?.[0].toLowerCase() ?? ''; // of the service

// For a link to one of its places. Who copies that, or opens it by a menu, wants it as others know it; a click on a
// document shows that here.
export const atService = (path) => ({ href: site() + path, target: '_blank' });
export const isHere = ({ protocol, origin, pathname }) =>
  protocol === location.protocol || (origin === site() && /^\/documents\/\d+$/.test(pathname));

async function read(id) {
  try {
    const { _meta: found } = await runTool('pelora_read_doc', { id });
    const origin = originOf(found);
    const title = [element('h1', [found.title || 'Untitled']), element('small', [origin])];
    const content = [element('header', title, { dir: 'auto' }), ...renderMarkdown(found.body)];
    const links = content.flatMap((part) => [...part.querySelectorAll('a[href^="/"]')]);
    for (const link of links) Object.assign(link, atService(link.getAttribute('href')));
    return { text: JSON.stringify([found, origin]), title: found.title, content };
  } catch (error) {
    return { text: '', content: [element('h1', ["This document can't be shown"]), element('p', [plainly(error)])] };
  }
}

// For the keys that scroll, and for screen readers, which go on from the caret.
function enter(place = page.querySelector('h1')) {
  getSelection().collapse(place);
  page.focus({ preventScroll: true });
}

// Each time in elements of their own: of those that stay, a screen reader goes on telling the old name and headings.
// Whoever was in the last one stays, at `place`. The caret of a screen reader has no element with the focus.
function put(content, { title = '', place } = {}) {
  const { activeElement, body } = document;
  const isRead = page.contains(activeElement === body ? getSelection().anchorNode : activeElement);
  const { parentElement: before } = page;
  page = element('article', content, { id: 'page', ariaLabel: title, tabIndex: -1, hidden: !content.length });
  before.replaceWith(element('div', [page], { role: 'document' }));
  if (isRead && content.length) enter(place);
}

async function show() {
  const id = documentID();
  const own = (turn += 1);
  if (wanted !== location.pathname) wanted = '';
  const { text, title, content } = id ? await read(id) : { text: '', content: [] };
  if (own !== turn) return;
  if (!text || text !== shown) put(content, { title });
  shown = text;
  document.getElementById('welcome').hidden = Boolean(id);
  reading.hidden = isWriting();
  document.title = title || (isWriting() ? 'New document' : 'Pelora');
  arrive();
  if (wanted && id) enter();
  wanted = '';
}

// Takes over what others have changed. What is being read stays where it is on the screen.
export async function refreshPage() {
  const id = documentID();
  if (!id) return;
  if (!shown) return show();
  const { text, title, content } = await read(id);
  if (id !== documentID() || text === shown) return;
  if (!text) return; // it has been removed; whoever reads it may finish
  const placeOf = (part) => part.getBoundingClientRect();
  const isBelow = (part) => placeOf(part).bottom > placeOf(reading).top;
  const first = [...page.children].find(isBelow) ?? page.lastElementChild;
  const before = placeOf(first).top;
  const same = content.find((part) => part.textContent === first.textContent);
  shown = text;
  put(content, { title, place: same });
  if (same) reading.scrollTop += placeOf(same).top - before;
}

// Shows a document or draft and goes there with the keyboard.
export function open(path, how) {
  const isThere = path === location.pathname;
  if (!isThere) wanted = path;
  visit(path, how);
  if (isThere && !isWriting()) enter();
}

// "Select all" means what is being read, not the list beside it.
document.body.addEventListener('selectstart', (event) => {
  if (event.target !== document.body) return;
  event.preventDefault();
  getSelection().selectAllChildren(reading);
});

// By itself the web view adds this window's colours and fonts: pale letters on the white of a mail.
reading.addEventListener('copy', (event) => {
  const selected = getSelection().getRangeAt(0);
  const copied = element('div', [selected.cloneContents()]);
  // What stands around a word isn't copied with it: of a cell, a table would come. Lines of code stay together.
  const isLine = !`${selected}`.includes('\n');
  const edges = `td, th, li, p, h1, h2, h3, h4, h5, h6, article, #reading${isLine ? ', pre' : ''}`;
  let around = selected.commonAncestorContainer;
  for (; !around.matches?.(edges); around = around.parentNode) {
    const part = around.cloneNode();
    if (!part.append) continue; // a text
    part.append(...copied.childNodes);
    copied.append(part);
  }
  for (const part of copied.querySelectorAll('[hidden], header small')) part.remove();
  // Three clicks on a cell choose the beginning of the next one, too.
  const cell = [...copied.querySelectorAll('td, th')].find(({ textContent }) => textContent === copied.textContent);
  if (cell) copied.replaceChildren(...cell.childNodes);
  event.clipboardData.setData(writtenType, asWritten(copied).trim().replaceAll(`](${site()}/`, '](/'));
  event.clipboardData.setData('text/html', copied.innerHTML);
  event.clipboardData.setData('text/plain', `${getSelection()}`);
  event.preventDefault();
});

addEventListener('visit', show);
if (!documentID()) show(); // a document waits for the bridge
