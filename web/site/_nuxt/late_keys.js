// Where a page is too busy to follow the keys, a click reaches it before those that were pressed earlier. They belong
// to the text that was being written, so what the click does waits for them.
const pause = 250; // ms without a key, and all have come
const fields = 'input, textarea';
let lastKey = -pause;
let clicked = 0;
let next = () => {}; // what a waiting click does
let goBack = () => {}; // to the place in a text that it has left
const isWriting = () => performance.now() - lastKey < pause;
const first = { capture: true };

async function afterKeys({ timeStamp }, act) {
  clicked = timeStamp;
  const own = (next = () => {
    [next, goBack, lastKey] = [() => {}, () => {}, -pause];
    act();
  });
  while (isWriting()) await new Promise((passed) => setTimeout(passed, 20));
  if (next === own) next();
}

const placeIn = (field) => ({ field, ends: [field.selectionStart, field.selectionEnd], length: field.value.length });

function go({ field, ends }, more = 0) {
  field.focus({ preventScroll: true });
  field.setSelectionRange(...ends.map((end) => end + more));
}

addEventListener('keydown', ({ target, timeStamp }) => {
  if (timeStamp > clicked) next();
  else goBack();
  if (target.matches(fields)) lastKey = performance.now();
}, first);

addEventListener('mousedown', (event) => {
  if (!isWriting() || event.detail > 1) return;
  const { target } = event;
  if (!target.closest('input, textarea, select')) return event.preventDefault(); // or the focus would go
  const { activeElement: field } = document;
  if (!target.matches(fields) || !field.matches(fields)) return;
  const left = placeIn(field);
  let chosen;
  afterKeys(event, () => {
    if (!chosen) return;
    const isBelow = chosen.field === left.field && chosen.ends[0] >= left.ends[1];
    go(chosen, isBelow ? chosen.field.value.length - chosen.length : 0);
  });
  goBack = () => {
    if (chosen) return;
    chosen = placeIn(document.activeElement);
    go(left);
  };
}, first);

addEventListener('click', (event) => {
  const { target, detail } = event;
  if (!isWriting() || !target.closest('a, button')) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  afterKeys(event, () => target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail })));
}, first);
