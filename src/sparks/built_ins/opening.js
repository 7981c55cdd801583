// What the pages of all built-in Sparks begin with.
const {app, sparkUI, sparkSurface, sparkAgentTools} = window;
const byId = (id) => document.getElementById(id);
const quietly = (promise) => promise.catch(() => undefined); // for what the page can do without

// Texts by their key, each in several languages. Elements name theirs in "data-text", fields in
// "data-hint".
function speak(texts, again = () => {}) {
  const text = (key) => app.t(texts[key], key);
  const translate = () => {
    for (const it of document.querySelectorAll('[data-text]')) it.textContent = text(it.dataset.text);
    for (const it of document.querySelectorAll('[data-hint]')) {
      it.placeholder = text(it.dataset.hint);
      it.setAttribute('aria-label', it.placeholder);
    }
    again();
  };
  app.onLocaleChange(translate);
  queueMicrotask(translate); // when the page has come to its end
  return text;
}

// Asks until there is an answer, and stores nothing before: whoever took a failure for an empty value
// would write over what the user has.
const reads = new Map();
async function read(key) {
  for (let pause = 500; ; pause = Math.min(2 * pause, 30000)) {
    try {
      return await app.storage.get(key);
    } catch (error) {
      if (pause > 1000) sparkUI.toast(error.message, 'error');
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}
async function stored(key, otherwise) {
  reads.set(key, read(key));
  return (await reads.get(key)) ?? otherwise;
}
async function store(key, value) {
  await reads.get(key);
  await app.storage.set(key, value).catch((error) => sparkUI.toast(error.message, 'error'));
}

const offer = (tools, observe) => sparkAgentTools.register({appId: app.appId, tools, observe});

// ---- This Spark

