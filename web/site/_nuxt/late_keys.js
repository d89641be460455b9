// Where a page is too busy to follow the keys, a click reaches it before those that were pressed earlier. They belong
// to the text that was being written, so the click waits for them.
const pause = 250; // ms without a key, and all have come
let lastKey = -pause;
let next = () => {}; // what a waiting click does
let clicked = 0;
const isWriting = () => performance.now() - lastKey < pause;
const first = { capture: true };

// After a click into a text they go on where it was written before, and then come back to the place of the click.
const isField = (element) => element.matches('input, textarea');
let left; // the first of these places, and when
let chosen; // the other one, meanwhile
let nextReturn;

function placeIn(field, time) {
  const { selectionStart: start, selectionEnd: end, value } = field;
  return { field, start, end, length: value.length, time };
}

function go({ field, start, end }, more = 0) {
  field.focus({ preventScroll: true });
  field.setSelectionRange(start + more, end + more);
}

function comeBack() {
  if (!chosen) return;
  const { field, time } = left;
  const isMoved = chosen.field === field && chosen.start >= left.end;
  const more = isMoved ? field.value.length - chosen.length : 0;
  left = placeIn(field, time); // there may be more to come
  go(chosen, more);
  chosen = undefined;
}

function follow(timeStamp) {
  clearTimeout(nextReturn);
  if (timeStamp > left.time || !left.field.isConnected) {
    comeBack();
    left = undefined;
    return;
  }
  if (!chosen && isField(document.activeElement)) {
    chosen = placeIn(document.activeElement);
    go(left);
  }
  nextReturn = setTimeout(comeBack, pause);
}

addEventListener('keydown', ({ target, timeStamp }) => {
  if (timeStamp > clicked) next();
  if (left) follow(timeStamp);
  if (isField(target)) lastKey = performance.now();
}, first);

addEventListener('mousedown', ({ target, detail, timeStamp }) => {
  const { activeElement: field } = document;
  if (detail === 1 && isField(target) && isField(field) && !chosen) left = placeIn(field, timeStamp);
}, first);

addEventListener('mousedown', (event) => {
  if (isWriting() && !event.target.closest('input, textarea, select')) event.preventDefault(); // or the focus would go
}, first);

addEventListener('click', async (event) => {
  const { target, detail, timeStamp } = event;
  if (!isWriting() || !target.closest('a, button')) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  clicked = timeStamp;
  next = () => {
    [next, lastKey] = [() => {}, -pause];
    target.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }));
  };
  while (isWriting()) await new Promise((passed) => setTimeout(passed, 20));
  next();
}, first);
