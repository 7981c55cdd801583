// A frame keeps the wheel to itself. When nothing in it can scroll any further, the page around it
// gets to.
(() => {
const canScroll = (element, down) => {
  for (; element && element !== document.body && element !== document.documentElement;
       element = element.parentElement) {
    const overflow = getComputedStyle(element).overflowY;
    if (overflow === 'hidden' || overflow === 'visible') continue;
    if (down ? element.scrollTop + element.clientHeight < element.scrollHeight
             : element.scrollTop > 0) return true;
  }
  return false;
};
window.addEventListener('wheel', (event) => {
  const start = event.target instanceof Element ? event.target : null;
  if (event.defaultPrevented || canScroll(start, event.deltaY > 0)) return;
  const {deltaX, deltaY, deltaZ, deltaMode} = event;
  window.parent.postMessage({
    jsonrpc: '2.0',
    method: 'marivex/sandbox-wheel',
    params: {deltaX, deltaY, deltaZ, deltaMode},
  }, '*');
}, {passive: true});
})();
