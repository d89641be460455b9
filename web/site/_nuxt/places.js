// The addresses within this page, and the way back: every entry of the history knows how far its page was read.
// Whoever shows something listens for "visit".

const reading = document.getElementById('reading');
const kept = 'pelora.read';
const tops = JSON.parse(sessionStorage.getItem(kept)) ?? {};
const entry = () => history.state?.entry ?? 0;
let shown = entry(); // the one whose page is on the screen

const remember = () => (tops[shown] = reading.scrollTop);

// In a window with one column only what is shown can take the focus.
const place = () => document.body.classList.toggle('reads', location.pathname !== '/');
place();

function tell() {
  place();
  dispatchEvent(new Event('visit'));
}

// The web view goes on writing into a field that isn't shown any more.
function leaveHidden() {
  const { activeElement: field } = document;
  if (!field.checkVisibility({ visibilityProperty: true })) field.blur();
}
new MutationObserver(leaveHidden).observe(document.body, { subtree: true, attributeFilter: ['class', 'hidden'] });
addEventListener('resize', leaveHidden);

export const documentID = () => Number(/^\/documents\/(\d+)$/.exec(location.pathname)?.[1] ?? 0);
export const draftID = () => /^\/drafts\/(\d+)$/.exec(location.pathname)?.[1];
export const isWriting = () => location.pathname === '/new' || Boolean(draftID());

// A glance is a page that was only passed by: the next one takes its place in the history. `instead` does so
// with any page.
export function visit(path, { glance = false, instead = false } = {}) {
  remember();
  if (path === location.pathname) {
    if (glance) return;
    history.replaceState({ ...history.state, glance }, ''); // whoever passed by stays
    return tell(); // whoever was elsewhere with the keys is back
  }
  const replaces = instead || history.state?.glance;
  const next = replaces ? entry() : Date.now();
  delete tops[next];
  history[replaces ? 'replaceState' : 'pushState']({ entry: next, glance }, '', path);
  tell();
}

// To be called when the page of the present address is there.
export function arrive() {
  shown = entry();
  reading.scrollTop = tops[shown] ?? 0;
}

addEventListener('popstate', () => {
  remember();
  tell();
});
addEventListener('pagehide', () => {
  remember();
  sessionStorage.setItem(kept, JSON.stringify(tops));
});
