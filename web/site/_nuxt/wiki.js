// The main window: what can be read on the left, what is being read on the right, and how the wiki is.
import { askTool, followWiki, showFolderOf, syncNow } from './bridge.js';
import { changeOwner } from './drafts.js';
import { clearList, refreshList, returnToList } from './list.js';
import { element } from './markdown.js';
import { notice } from './notices.js';
import { isHere, open, refreshPage } from './page.js';
import { draftID, visit } from './places.js';
import { updateSheet } from './sheet.js';
import { updateSignIn } from './sign_in.js';
import { plainly } from './words.js';

const { invoke, listen } = window.pelora;
const $ = (id) => document.getElementById(id);
invoke('has_quick_capture_shortcut').then((isThere) => ($('capture').hidden = !isThere));

let state = { trouble: '' };
let isEmpty = true; // nothing of the wiki has been seen yet

const settingsFile = /\/.*\/config\.json/;
function failing(reason) {
  if (settingsFile.test(reason)) return "Pelora can't read its settings";
  return reason.includes("can't find this bridge") ? "Pelora can't write to its own folder" : "Pelora can't start";
}

const preparations = { words: 'Preparing the search', meanings: 'Preparing the search for similar pages' };

// What the light shows and what it means. Where there is no room a second sentence is left out, and so is for what the
// search is prepared.
function condition() {
  if (state.trouble) return ['bad', failing(state.trouble)];
  if ('trouble' in state) return ['busy', 'Starting'];
  if (state.sign_in_expired) return ['bad', 'Your sign-in has expired'];
  if (state.sync_error) {
    const reason = plainly(state.sync_error);
    const isOffline = reason.startsWith("Can't reach") && !isEmpty;
    const left = state.arriving ? 'Not all documents are here yet' : 'You can still read everything';
    return isOffline ? ['busy', `Offline. ${left}`] : ['bad', reason];
  }
  if (state.arriving) return ['busy', 'Not all documents are here yet'];
  if (state.syncing) return ['busy', 'Updating'];
  return state.preparing ? ['busy', preparations[state.preparing]] : ['good', 'Up to date'];
}

// What the list says of the last changed documents, and where there are none.
function recent() {
  if (!isEmpty) return ['Recently updated', 'There are none in this space.'];
  if (state.syncing) return ['Getting your documents', 'You can read them as they come.'];
  if (state.sync_error) return ['No documents yet', 'They come as soon as the service answers.'];
  return ['No documents yet', 'Write the first one: Ctrl N'];
}

function showCondition() {
  const [light, text] = condition();
  $('light').className = light;
  $('state').ariaLive = light === 'bad' ? 'polite' : 'off';
  if ($('state').textContent !== text) {
    $('state').replaceChildren(...text.split(/(?<=\.|search)(?= )/).map((part) => element('span', [part])));
  }
  $('sync').hidden = 'trouble' in state;
}

// The bridge's own words, and the way to its settings when they are what it can't read. With the last good ones it
// goes on until it ends.
function showTrouble() {
  const detail = state.trouble || state.config_error;
  const [file] = settingsFile.exec(detail) ?? [];
  notice('bridge', detail && `${failing(detail)}. It says: `, {
    error: true,
    detail,
    action: file && 'Show the file',
    act: () => showFolderOf(file).catch((error) => notice('folder', plainly(error), { error: true })),
  });
}

// Nothing of the last wiki stays on the screen.
function beginAnew() {
  isEmpty = true;
  for (const subject of ['saved', 'discarded']) notice(subject);
  notice('left', draftID() ? 'Another workspace is open now. What you were writing waits in the one before.' : '');
  visit('/', { instead: true });
  clearList();
}

async function show(told) {
  state = told;
  if (changeOwner(told)) beginAnew();
  showCondition();
  showTrouble();
  if ('trouble' in told) return; // what is on the screen can still be read
  updateSheet(told);
  if (told.signed_in) {
    isEmpty &&= !(await askTool('pelora_list_recent', { limit: 1 })).length;
    await refreshList(...recent());
    await refreshPage();
  }
  if (state !== told) return; // there is newer
  showCondition();
  updateSignIn({ isIn: told.signed_in, hasExpired: told.sign_in_expired, isEmpty });
}

const look = followWiki((told) => show(told).catch(reportError)); // when the bridge has ended, that is told next

async function sync() {
  $('sync').classList.add('busy');
  const isSeen = new Promise((resolve) => setTimeout(resolve, 600));
  await syncNow().catch(() => {}); // how it went is told as the state of the wiki
  await Promise.all([look(), isSeen]);
  $('sync').classList.remove('busy');
}

// What works has changed. Else the bridge itself finds out when the service is there again.
for (const event of ['online', 'offline']) addEventListener(event, () => syncNow().catch(() => {}));

// --- Input ----------------------------------------------------------------------------------------

$('sync').addEventListener('click', sync);

addEventListener('click', (event) => {
  const link = event.target.closest('a');
  if (!link || !isHere(link)) return;
  event.preventDefault();
  if (link.id === 'back') return returnToList();
  if (!link.pathname.startsWith('/documents/')) return visit(link.pathname);
  if (!event.detail || !link.closest('#results')) return open(link.pathname);
  visit(link.pathname); // with the mouse: the keys go on in the list
  link.focus();
});

addEventListener('keydown', (event) => {
  const isTyping = event.target.matches('input, textarea');
  const { id, value, selectionStart, selectionEnd } = event.target;
  const isNewSearch = id === 'query' && selectionEnd - selectionStart === value.length;
  const isCommand = event.ctrlKey || event.metaKey;
  if ((event.key === '/' && (!isTyping || isNewSearch)) || (event.key === 'k' && isCommand)) {
    event.preventDefault();
    if (!$('query').checkVisibility({ visibilityProperty: true })) visit('/');
    $('query').select();
  }
  // With nothing selected, the web view would empty the clipboard.
  const isCopy = isCommand && ['c', 'C', 'Insert'].includes(event.key);
  if (isCopy && !isTyping && getSelection().isCollapsed) event.preventDefault();
  if (event.key === 'Escape' && !event.isComposing && event.target !== $('query')) returnToList();
});

listen('menu-action', ({ payload }) => {
  if (payload === 'sync-now') sync();
  if (payload === 'new-document') visit('/new');
});
