#include "platform/gtk/dropped_files.h"

namespace pelora::platform::gtk {

// On this system the view hides dropped files from a page's drag events; only a file input gets
// them. So while files are dragged over the window an invisible input lies on top. It takes them,
// and the elements below get the events that they would have had, with the files.
const char droppedFilesScript[] = R"js((() => {
  const cover = document.createElement('input');
  cover.type = 'file';
  cover.multiple = true;
  cover.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;opacity:0;z-index:2147483647';
  let below = null, place = {};

  // A drag of files names their addresses but, unlike one of a link, offers no plain text.
  const hasFiles = event => {
    const types = event.dataTransfer.types;
    return types.includes('text/uri-list') && !types.includes('text/plain');
  };
  const transferOf = files => {
    const transfer = new DataTransfer();
    for (const file of files) transfer.items.add(file);
    return transfer;
  };
  const dispatch = (type, target, files) => {
    const init = {bubbles: true, cancelable: true, composed: true, dataTransfer: transferOf(files), ...place};
    return !target.dispatchEvent(new DragEvent(type, init));
  };
  const unknown = [new File([], '')];  // what they are is only known after the drop
  const move = target => {
    if (target === below) return;
    const former = below;
    below = target;
    if (below) dispatch('dragenter', below, unknown);
    if (former) dispatch('dragleave', former, unknown);
  };

  const onDrag = event => {
    if (!event.isTrusted || !hasFiles(event)) return;
    event.stopImmediatePropagation();
    if (event.type === 'dragleave') {
      if (event.target !== cover || event.relatedTarget) return;
      move(null);
      return cover.remove();
    }
    if (!cover.isConnected) document.documentElement.append(cover);
    if (event.type !== 'dragover') return;
    place = {clientX: event.clientX, clientY: event.clientY, screenX: event.screenX, screenY: event.screenY};
    move(document.elementsFromPoint(event.clientX, event.clientY).find(element => element !== cover));
    if (below && (dispatch('dragover', below, unknown) || below.type === 'file')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  for (const type of ['dragenter', 'dragover', 'dragleave', 'drop']) addEventListener(type, onDrag, true);

  cover.addEventListener('change', event => {
    event.stopImmediatePropagation();
    const target = below, files = [...cover.files];
    below = null;
    cover.remove();
    cover.value = '';
    if (dispatch('drop', target, files) || target.type !== 'file') return;
    target.files = transferOf(files).files;
    for (const type of ['input', 'change']) target.dispatchEvent(new Event(type, {bubbles: true}));
  });

  // Nor does a page get pictures that are pasted, such as a screenshot.
  addEventListener('paste', async event => {
    const {isTrusted, target, clipboardData: pasted} = event;
    if (!isTrusted || pasted.types.length || pasted.getData('text')) return;  // some programs' text has no type
    event.preventDefault();
    event.stopImmediatePropagation();
    const [item] = await navigator.clipboard.read();
    const type = item?.types.find(type => type.startsWith('image/'));
    if (!type) return;
    const file = new File([await item.getType(type)], 'image.png', {type});
    const init = {bubbles: true, cancelable: true, composed: true, clipboardData: transferOf([file])};
    const isLeft = target.dispatchEvent(new ClipboardEvent('paste', init));
    if (isLeft) document.execCommand('insertImage', false, URL.createObjectURL(file));  // as the view would have done
  }, true);
})();)js";

}  // namespace pelora::platform::gtk
