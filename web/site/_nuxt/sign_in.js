// Signing in belongs to the service's web application, which takes the place of this page once it has been fetched.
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
  location.reload();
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

function show() {
  const [text, more] = progress();
  const alone = isAlone();
  for (const part of document.querySelectorAll('aside, main')) part.hidden = alone;
  screen.hidden = !alone;
  showScreen(text, more);

  const renew = { error: true, action: 'Sign in again', act: fetchApplication };
  notice('sign-in', account.hasExpired && !isWanted ? 'Your sign-in has expired, so nothing new arrives.' : '', renew);
  if (isWanted) notice('application', text, more);
  else if (application.state !== 'updated') notice('application');
  else if (alone) useApplication();
  else notice('application', 'The full Pelora is ready.', { action: 'Open it', act: useApplication });

  clearTimeout(nextTry);
  if (application.state === 'unavailable' && (isWanted || alone)) nextTry = setTimeout(fetchApplication, 30_000);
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
listen('deep-link', takeLink);
invoke('web_bundle_status').then(tellOfApplication);
invoke('has_pending_deep_link').then((has) => has && takeLink());
