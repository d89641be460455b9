// Signing in belongs to the service's web application, which takes the place of this page once it has been fetched.
import { hasDraft } from './drafts.js';
import { notice } from './notices.js';
import { plainly } from './words.js';

const { invoke, listen } = window.pelora;
const screen = document.getElementById('sign-in');
const [, heading, advice, status, button] = screen.children;

let account = { isIn: true, hasExpired: false, isEmpty: false };
let application = { state: 'idle' }; // as the shell tells of it
let hasLink = false; // somebody has opened a sign-in link, which the shell keeps for the application
let isWanted = false; // the same, or has asked for the application
let nextTry;

const isAlone = () => !account.isIn || (account.hasExpired && account.isEmpty);

// When it is there the shell shows it by itself.
function fetchApplication() {
  isWanted = true;
  tellOfApplication({ state: 'checking' });
  invoke('web_bundle_check_now');
}

function takeLink() {
  hasLink = true;
  fetchApplication();
}

async function useApplication() {
  await invoke('web_bundle_apply_update').catch(() => {}); // it may be in use already
  location.assign('/');
}

const update = () =>
  invoke('check_for_updates_now').catch((error) => notice('update', plainly(error), { error: true }));

// How far the application has come, as a notice has it.
function progress() {
  const { state, reason } = application;
  if (state === 'incompatible') {
    return ['Signing in needs a newer Pelora.', { error: true, action: 'Update', act: update }];
  }
  if (state === 'unavailable') {
    const text = `${plainly(reason ?? 'host not found')} You can sign in as soon as that works.`;
    return [text, { error: true, action: 'Try now', act: fetchApplication }];
  }
  return ['Getting the sign-in page', {}];
}

function showScreen(text, { error, action, act }) {
  const reason = account.hasExpired ? 'Your sign-in has expired' : 'Sign in to read your wiki';
  heading.textContent = hasLink ? 'Signing you in' : reason;
  advice.textContent = hasLink ? '' : 'Open the sign-in link from your mail on this computer.';
  status.textContent = text;
  status.className = error ? 'error' : '';
  button.hidden = !action;
  button.textContent = action;
  button.onclick = act;
}

// The application doesn't know what has been written here.
function showNotices(text, more) {
  const renew = { error: true, action: 'Sign in again', act: fetchApplication };
  const expired = 'Your sign-in has expired, so nothing new arrives.';
  const copyFirst = hasDraft() ? ' Copy your drafts before you renew it.' : '';
  notice('sign-in', account.hasExpired && !isWanted ? expired + copyFirst : '', renew);

  if (isWanted) return notice('application', text, more);
  const saveFirst = hasDraft() ? " Save your drafts first: it can't see them." : '';
  const ready = application.state === 'updated' ? `The full Pelora is ready.${saveFirst}` : '';
  notice('application', ready, { action: 'Open it', act: useApplication });
}

function show() {
  const alone = isAlone();
  for (const part of document.querySelectorAll('aside, main')) part.hidden = alone;
  screen.hidden = !alone;
  showScreen(...progress());
  showNotices(...progress());

  clearTimeout(nextTry);
  const { state } = application;
  if (state === 'unavailable' && (isWanted || alone)) nextTry = setTimeout(fetchApplication, 30_000);
  if (state === 'updated' && isWanted) history.replaceState(null, '', '/'); // the application has other addresses
  if (state === 'updated' && !isWanted && alone) useApplication();
}

function tellOfApplication(told) {
  application = told;
  show();
}

export function updateSignIn(told) {
  account = told;
  if (told.isIn && !told.hasExpired && !hasLink) isWanted = false; // no more need
  show();
}

for (const state of ['checking', 'updated', 'incompatible', 'unavailable']) {
  listen(`web-bundle://${state}`, ({ payload }) => tellOfApplication({ state, ...payload }));
}
addEventListener('visit', show); // a draft may have been begun or saved
listen('deep-link', takeLink);
invoke('web_bundle_status').then(tellOfApplication);
invoke('has_pending_deep_link').then((has) => has && takeLink());
