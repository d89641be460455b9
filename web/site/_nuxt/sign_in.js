// Signing in belongs to the service's web application, which takes the place of this page once it has been fetched.
import { drafts, owner } from './drafts.js';
import { element } from './markdown.js';
import { notice } from './notices.js';
import { isWriting, visit } from './places.js';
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

async function takeLink() {
  if (await invoke('has_pending_sign_in')) {
    hasLink = true;
    return fetchApplication();
  }
  const [, path] = /^pelora:\/(\/documents\/\d+)\/?$/.exec(await invoke('take_pending_deep_link')) ?? [];
  if (path) visit(path);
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
  if (state === 'updated' && !isWanted) {
    const rescue = isAlone() || account.hasExpired ? 'Copy' : 'Save';
    const warning = drafts().length ? ` ${rescue} your drafts first: it can't see them.` : '';
    return [`The full Pelora is ready.${warning}`, { action: 'Open it', act: useApplication }];
  }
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
  const written = drafts().flatMap(({ path, title }) => [element('br'), element('a', [title], { href: path })]);
  if (written.length) advice.append(' What you have written is still here:', ...written);
  status.textContent = text;
  status.className = error ? 'error' : '';
  button.hidden = !action;
  button.textContent = action;
  button.onclick = act;
}

function showNotices(text, more) {
  const out = `You aren't signed in${owner() ? ' any more' : ''}.`;
  const reason = account.isIn ? 'Your sign-in has expired, so nothing new arrives.' : out;
  const copyFirst = drafts().length ? ' Copy your drafts before you sign in again.' : '';
  const isOut = !account.isIn || account.hasExpired;
  const again = { error: true, action: owner() ? 'Sign in again' : 'Sign in', act: fetchApplication };
  notice('sign-in', isOut && !isWanted ? reason + copyFirst : '', again);
  notice('application', isWanted || application.state === 'updated' ? text : '', more);
}

// Whoever is writing keeps the text on the screen, and the application comes only when it is asked for.
function show() {
  const alone = isAlone();
  const writes = isWriting();
  document.querySelector('aside').hidden = alone;
  document.querySelector('main').hidden = alone && !writes;
  screen.hidden = !alone || writes;
  showScreen(...progress());
  showNotices(...progress());

  clearTimeout(nextTry);
  const { state } = application;
  const isFree = alone && !writes && !drafts().length;
  if (state === 'unavailable' && (isWanted || isFree)) {
    nextTry = setTimeout(invoke, 30_000, 'web_bundle_check_now', { asked: isWanted });
  }
  if (state === 'updated' && isWanted) history.replaceState(null, '', '/'); // the application has other addresses
  if (state === 'updated' && !isWanted && isFree) useApplication();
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

for (const state of ['updated', 'incompatible', 'unavailable']) {
  listen(`web-bundle://${state}`, ({ payload }) => tellOfApplication({ state, ...payload }));
}
addEventListener('visit', show, { capture: true }); // before the sheet takes the focus
addEventListener('drafts', () => (screen.hidden ? showNotices(...progress()) : show())); // also of another window
listen('deep-link', takeLink);
invoke('web_bundle_status').then(tellOfApplication);
takeLink();
