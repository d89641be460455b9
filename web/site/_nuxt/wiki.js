import { askTool, followBridge, runTool } from './bridge.js';
import { element, renderMarkdown } from './markdown.js';

const { invoke, listen } = window.pelora;
const $ = (id) => document.getElementById(id);
const query = $('query');
const results = $('results');

const spaceNames = new Map();
let running = false;

const ago = new Intl.RelativeTimeFormat('en', { numeric: 'auto' });
function relativeTime(time) {
  const days = (new Date(time) - Date.now()) / 86_400_000;
  if (Number.isNaN(days)) return '';
  const [size, unit] = [[365, 'year'], [30, 'month'], [7, 'week'], [1, 'day'], [1 / 24, 'hour']]
    .find(([size]) => Math.abs(days) >= size) ?? [1 / 1440, 'minute'];
  return ago.format(Math.trunc(days / size), unit);
}

const origin = ({ space_id: space, updated }) =>
  [spaceNames.get(space), updated && relativeTime(updated)].filter(Boolean).join(' · ');

// `text` with the beginnings of words marked that were searched for.
function marked(text, words) {
  const parts = words ? text.split(new RegExp(`(?<![\\p{L}\\p{N}])(${words.join('|')})`, 'giu')) : [text];
  return parts.map((part, index) => (index % 2 ? element('mark', [part]) : part));
}

// --- Search -------------------------------------------------------------------------------------

function resultLink(found, words) {
  const snippet = found.snippet ? [element('p', marked(found.snippet, words))] : [];
  const title = element('b', marked(found.title || 'Untitled', words));
  return element('a', [title, ...snippet, element('small', [origin(found)])], { href: `/documents/${found.id}` });
}

function headingFor(text, count) {
  if (text) return count ? 'Results' : `Nothing found for “${text}”`;
  return count ? 'Recently updated' : 'No documents yet';
}

let searching = new AbortController();

async function search() {
  searching.abort();
  const { signal } = (searching = new AbortController());
  const text = query.value.trim();
  const words = text.match(/[\p{L}\p{N}]+/gu);
  const unfinished = /[\p{L}\p{N}]$/u.test(text) ? '*' : ''; // the last word may go on
  const space = $('space').value && { space_id: Number($('space').value) };
  try {
    const found = text
      ? await askTool('pelora_search', { query: text + unfinished, limit: 50, ...space }, signal)
      : await askTool('pelora_list_recent', { limit: 50, ...space }, signal);
    $('heading').textContent = headingFor(text, found.length);
    results.replaceChildren(...found.map((document) => resultLink(document, words)));
    markCurrent();
  } catch (error) {
    if (signal.aborted || !running) return;
    const reason = String(error.message ?? error);
    $('heading').textContent = reason.startsWith('nobody is signed in') ? 'Not signed in' : `Can't search: ${reason}`;
    results.replaceChildren();
  }
}

async function loadSpaces() {
  const spaces = await askTool('pelora_list_spaces');
  for (const { id, name } of spaces) spaceNames.set(id, name);
  const chosen = $('space').value;
  $('space').replaceChildren($('space').options[0], ...spaces.map(({ id, name }) => new Option(name, id)));
  $('space').value = chosen;
  $('space').hidden = spaces.length === 0;
}

const refresh = async () => {
  await loadSpaces().catch(() => {});
  await search();
};

// --- Reading ------------------------------------------------------------------------------------

const currentDocument = () => Number(/^\/documents\/(\d+)$/.exec(location.pathname)?.[1]);

function markCurrent() {
  for (const link of results.children) {
    if (link.pathname === location.pathname) link.setAttribute('aria-current', 'page');
    else link.removeAttribute('aria-current');
  }
}

async function showDocument() {
  const id = currentDocument();
  const page = $('document');
  markCurrent();
  if (id) {
    let content;
    try {
      const { _meta: read } = await runTool('pelora_read_doc', { id });
      content = [element('small', [origin(read)]), element('h1', [read.title || 'Untitled']), ...renderMarkdown(read.body)];
    } catch (error) {
      content = [element('h1', ["This document can't be shown"]), String(error.message ?? error)];
    }
    if (id !== currentDocument()) return; // another one has been opened meanwhile
    page.replaceChildren(...content);
    page.parentElement.scrollTop = 0;
  }
  page.hidden = !id;
  $('welcome').hidden = Boolean(id);
}

async function open(link) {
  if (link.pathname !== location.pathname) history.pushState(null, '', link.pathname);
  await showDocument();
  $('document').focus(); // for the keys that scroll
}

// --- State of the bridge and the application ------------------------------------------------------

function showState(light, state, account = '') {
  $('light').className = light;
  $('state').textContent = state;
  $('account').textContent = account;
}

async function showBridge(info) {
  running = Boolean(info);
  $('sync').disabled = !info?.signed_in;
  if (!running) return showState('stopped', 'Bridge stopped', 'It starts again by itself');
  showState('running', 'Bridge running', info.signed_in ? `Signed in to workspace ${info.tenant_id}` : 'Not signed in');
  if (!info.signed_in) {
    $('hint').textContent = 'To get your documents, open the sign-in link from your mail on this machine.';
  }
  await refresh();
  if (currentDocument() && $('document').hidden) showDocument(); // the page began with one
}

async function sync() {
  const button = $('sync');
  button.disabled = true;
  button.textContent = 'Syncing';
  try {
    const { documents, spaces } = await invoke('bridge_sync_now');
    const failure = documents.error || spaces.error;
    if (failure) throw failure;
    button.textContent = 'Synced';
  } catch (error) {
    // The shell waits for three seconds; a longer sync goes on without it.
    const goesOn = String(error).startsWith('read:');
    notify(goesOn ? 'Syncing a lot of documents. This goes on in the background.' : `Couldn't sync: ${error}`);
  }
  await refresh();
  setTimeout(() => {
    button.textContent = 'Sync';
    button.disabled = !running;
  }, 1500);
}

function notify(text, action = 'Close', act = () => {}) {
  const [paragraph, button] = $('notice').children;
  paragraph.textContent = text;
  button.textContent = action;
  button.onclick = () => {
    $('notice').hidden = true;
    act();
  };
  $('notice').hidden = false;
}

function showUpdate({ state, reason }) {
  if (state === 'updated') {
    notify('A new version of Pelora is ready.', 'Show it', async () => {
      await invoke('web_bundle_apply_update').catch(() => {}); // it may be in use already
      location.reload();
    });
  } else if (state === 'incompatible') {
    notify(`A new version of Pelora can't be shown here: ${reason}.`, 'Update', () => {
      invoke('check_for_updates_now').catch((error) => notify(`Couldn't update: ${error}`));
    });
  }
}

// The link from a sign-in message is for the full application. The shell keeps it until that is there.
let signingIn = false;
function fetchApplication() {
  signingIn = true;
  notify('Getting the Pelora application, to sign you in.');
  invoke('web_bundle_check_now');
}

// --- Input ----------------------------------------------------------------------------------------

query.addEventListener('input', () => {
  results.scrollTop = 0;
  search();
});
$('space').addEventListener('change', search);
$('sync').addEventListener('click', sync);
addEventListener('click', (event) => {
  const link = event.target.closest('a[href^="/documents/"]'); // in the list or in a document
  if (!link) return;
  event.preventDefault();
  open(link);
});
addEventListener('popstate', showDocument);
addEventListener('focus', () => {
  if (running && !results.contains(document.activeElement)) refresh(); // a sync may have brought something
});

addEventListener('keydown', (event) => {
  const typing = event.target.matches('input, select, textarea');
  if ((event.key === '/' && !typing) || (event.key === 'k' && (event.ctrlKey || event.metaKey))) {
    event.preventDefault();
    query.select();
  }
  if (event.key === 'Escape' && !typing) (results.querySelector('[aria-current]') ?? query).focus();
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const at = [...results.children].indexOf(document.activeElement);
  if (!step || (at < 0 && document.activeElement !== query)) return;
  event.preventDefault();
  (results.children[at + step] ?? (at + step < 0 ? query : results.lastElementChild))?.focus();
});

listen('menu-action', ({ payload }) => {
  if (payload === 'sync-now') sync();
  if (payload === 'new-document') location.assign('/capture');
});
listen('deep-link', fetchApplication);
listen('web-bundle://updated', () => showUpdate({ state: 'updated' }));
listen('web-bundle://incompatible', ({ payload }) => showUpdate({ state: 'incompatible', ...payload }));
listen('web-bundle://unavailable', ({ payload }) => {
  if (signingIn) notify(`Can't sign in: ${payload.reason}`, 'Try again', fetchApplication);
});
invoke('web_bundle_status').then(showUpdate);
$('welcome').hidden = Boolean(currentDocument());
followBridge(showBridge);
