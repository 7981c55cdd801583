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

async function stored(key, otherwise) {
  const value = await quietly(app.storage.get(key));
  return value === undefined || value === null ? otherwise : value;
}
const store = (key, value) => quietly(app.storage.set(key, value));

const offer = (tools, observe) => sparkAgentTools.register({appId: app.appId, tools, observe});

// ---- This Spark

