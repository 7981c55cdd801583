// window.app and window.spark: what a page may ask of the application around it. `host` has what
// is known of the Spark when its page is made.
const parentWindow = window.parent;
const root = document.documentElement;
const post = (message) => parentWindow.postMessage(message, '*');
const textOf = (error) => (error && error.message ? error.message : String(error));

// ---- Requests

const MOST_PENDING = 256;
const RPC_TIMEOUT_MS = 300000;
const pageToken = Math.random().toString(36).slice(2);
const pending = new Map();
let lastRequest = 0;
let closed = false;

function rpc(method, params) {
  if (closed) return Promise.reject(new Error('Spark bridge is closed'));
  if (pending.size >= MOST_PENDING) return Promise.reject(new Error('Too many pending Spark RPCs'));
  const id = 'rpc-' + pageToken + '-' + ++lastRequest;
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      pending.delete(id);
      reject(new Error('Spark RPC timed out: ' + method));
    }, RPC_TIMEOUT_MS);
    pending.set(id, {resolve, reject, timer});
    try {
      post({jsonrpc: '2.0', id, method, params: params === undefined ? {} : params});
    } catch (error) {
      clearTimeout(timer);
      pending.delete(id);
      reject(error);
    }
  });
}

function settle(message) {
  const request = pending.get(message.id);
  if (!request) return;
  pending.delete(message.id);
  clearTimeout(request.timer);
  if (message.error) {
    request.reject(new Error(message.error.message || 'RPC error'));
  } else {
    request.resolve(message.result);
  }
}

window.addEventListener('pagehide', () => {
  closed = true;
  for (const request of pending.values()) {
    clearTimeout(request.timer);
    request.reject(new Error('Spark bridge is closed'));
  }
  pending.clear();
});
window.addEventListener('pageshow', () => {
  closed = false;
});

// ---- Events

const handlers = new Map();
const on = (event, handler) => {
  if (typeof handler !== 'function') return;
  if (!handlers.has(event)) handlers.set(event, new Set());
  handlers.get(event).add(handler);
};
const off = (event, handler) => {
  if (handlers.has(event)) handlers.get(event).delete(handler);
};
function tell(event, ...values) {
  for (const handler of [...(handlers.get(event) || [])]) {
    try {
      handler(...values);
    } catch (error) {
      console.error(error);
    }
  }
}

const lifecycle = {activate: new Set(), deactivate: new Set()};
let appearanceMode = host.appearanceMode;
let locale = 'en-US';

const hostEvents = {
  activate: (payload) => runLifecycle('activate', payload),
  deactivate: (payload) => runLifecycle('deactivate', payload),
  appearanceChange(payload) {
    for (const [name, value] of Object.entries((payload && payload.vars) || {})) {
      root.style.setProperty(name, value);
    }
    if (payload && payload.id) root.setAttribute('data-marivex-appearance', payload.id);
    if (payload && payload.mode) {
      appearanceMode = payload.mode;
      root.setAttribute('data-marivex-appearance-mode', payload.mode);
    }
    tell('appearanceChange', payload);
  },
  localeChange(payload) {
    if (payload && payload.locale) {
      locale = payload.locale;
      root.lang = locale;
    }
    tell('localeChange', payload);
  },
  'ai:stream': routeStream,
  'worker:event'(payload) {
    if (!payload) return;
    tell('worker:' + payload.event, payload.data);
    tell('worker:*', payload.event, payload.data);
  },
  'chat:userMessage': receiveUserMessage,
};

function runLifecycle(event, payload) {
  for (const handler of [...lifecycle[event]]) {
    try {
      handler(payload);
    } catch (error) {
      console.error(error);
    }
  }
  tell(event, payload);
}

window.addEventListener('message', (event) => {
  const message = event.data;
  if (event.source !== parentWindow || !message || typeof message !== 'object') return;
  if (message.type === 'marivex:event') {
    const known = Object.prototype.hasOwnProperty.call(hostEvents, message.event);
    if (known) hostEvents[message.event](message.payload);
    else tell(message.event, message.payload);
  } else if (
    message.type === 'marivex:miniapp-agent-request' ||
    message.type === 'brask:spark-agent-request'
  ) {
    answerAgent(message);
  } else if (message.id !== undefined && ('result' in message || 'error' in message)) {
    settle(message);
  }
});

// ---- Models

const streams = new Map();

function routeStream(payload) {
  const stream = payload && streams.get(payload.streamId);
  if (!stream) return;
  if (payload.type === 'chunk') {
    if (stream.onChunk) stream.onChunk(payload.data);
    return;
  }
  if (payload.type !== 'done' && payload.type !== 'error') return;
  streams.delete(payload.streamId);
  const end = payload.type === 'done' ? stream.onDone : stream.onError;
  if (end) end(payload.data);
}

const given = (values) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined));

async function chatWithModel(messages, options = {}) {
  const streamId = 'ai-stream-' + Math.random().toString(36).slice(2) + '-' + Date.now();
  const {onChunk, onDone, onError, systemPrompt, model, maxTokens, temperature} = options;
  streams.set(streamId, {onChunk, onDone, onError});
  try {
    const request = {messages, streamId, systemPrompt, model, maxTokens, temperature};
    const answer = await rpc('ai.chat', given(request));
    const id = (answer && answer.streamId) || streamId;
    if (id !== streamId && streams.has(streamId)) {
      streams.set(id, streams.get(streamId));
      streams.delete(streamId);
    }
    return {streamId: id, cancel: () => rpc('ai.cancel', {streamId: id})};
  } catch (error) {
    streams.delete(streamId);
    throw error;
  }
}

// ---- Messages that the user sends from the chat

const MOST_OUTCOMES = 128;
const activeMessages = new Map(); // by request id: {payload, outcome}
const outcomes = new Map(); // of those that are finished, the oldest first

async function handleUserMessage(payload) {
  const all = [...(handlers.get('chat:userMessage') || [])];
  if (!all.length) return {error: 'Spark has no chat:userMessage handler.'};
  try {
    await Promise.all(all.map(async (handler) => handler(payload)));
    return {};
  } catch (error) {
    return {error: textOf(error)};
  }
}

async function receiveUserMessage(payload) {
  const requestId = payload && payload.requestId;
  if (typeof requestId !== 'string' || !requestId) {
    tell('chat:userMessage', payload);
    return;
  }
  let outcome = outcomes.get(requestId);
  if (!outcome) {
    if (!activeMessages.has(requestId)) {
      activeMessages.set(requestId, {payload});
      activeMessages.get(requestId).outcome = handleUserMessage(payload);
    }
    outcome = await activeMessages.get(requestId).outcome;
    activeMessages.delete(requestId);
    outcomes.set(requestId, outcome);
    if (outcomes.size > MOST_OUTCOMES) outcomes.delete(outcomes.keys().next().value);
  }
  rpc('chat.completeUserMessage', {requestId, ...outcome}).catch(() => {});
}

// ---- Agents that the Spark runs

const sessionsWithImages = new Map(); // by request id: the sessions that have got its images

function messageOfRun(options) {
  if (options.chatRequestId) {
    const chosen = activeMessages.get(options.chatRequestId);
    if (!chosen) throw new Error('Spark chat request is no longer active.');
    return chosen.payload;
  }
  const sessionId = options.sessionId;
  const active = [...activeMessages.values()]
    .map((message) => message.payload)
    .filter((payload) => !sessionId || !payload.sessionId || payload.sessionId === sessionId);
  const hasImages = (payload) => (payload.imageContexts || []).length > 0;
  if (active.length > 1 && active.some(hasImages) && !options.imageContexts) {
    throw new Error(
      'Concurrent Spark image messages require an explicit chatRequestId or imageContexts.');
  }
  return active.length === 1 ? active[0] : null;
}

async function runAgent(prompt, options = {}) {
  const message = messageOfRun(options);
  const request = {prompt, ...options};
  if (message) {
    request.chatRequestId = message.requestId;
    const session = options.sessionId || '';
    if (!sessionsWithImages.has(message.requestId)) {
      sessionsWithImages.set(message.requestId, new Set());
      if (sessionsWithImages.size > MOST_OUTCOMES) {
        sessionsWithImages.delete(sessionsWithImages.keys().next().value);
      }
    }
    const served = sessionsWithImages.get(message.requestId);
    if (!options.imageContexts && message.imageContexts && !served.has(session)) {
      request.imageContexts = message.imageContexts;
      served.add(session);
    }
  }
  return rpc('agent.run', request);
}

// ---- Agents that use the Spark

const SCHEMA = 'agent.v1';
const exposed = {observe: null, act: null, actions: []};
const seen = {frames: 0, lastFrame: 0, input: null, inputCount: 0};

const nextFrame = window.requestAnimationFrame.bind(window);
window.requestAnimationFrame = (callback) =>
  nextFrame((time) => {
    ++seen.frames;
    seen.lastFrame = Date.now();
    callback(time);
  });
for (const type of ['keydown', 'keyup', 'pointerdown', 'wheel']) {
  window.addEventListener(
    type,
    (event) => {
      ++seen.inputCount;
      seen.input = {type, key: event.key, time: Date.now()};
    },
    {capture: true, passive: true});
}

const surface = () =>
  (window.sparkUI && window.sparkUI.surface) || root.getAttribute('data-spark-surface') || 'tab';

function snapshot() {
  return {
    source: exposed.observe ? 'declared' : 'auto',
    canvasText: [],
    canvasTextUnavailable: true,
    frames: seen.frames,
    frameAgeMs: seen.lastFrame ? Date.now() - seen.lastFrame : null,
    input: seen.input,
    inputCount: seen.inputCount,
    viewport: {width: innerWidth, height: innerHeight, dpr: devicePixelRatio},
    canvases: [...document.querySelectorAll('canvas')].slice(0, 4).map((canvas) => ({
      width: canvas.width,
      height: canvas.height,
      cssWidth: canvas.clientWidth,
      cssHeight: canvas.clientHeight,
    })),
    surface: surface(),
    errors: window.sparkUI ? window.sparkUI.getErrors() : [],
  };
}

function announceAgentBridge() {
  const capabilities = ['auto-observe'];
  if (exposed.observe) capabilities.push('observe');
  if (exposed.act) capabilities.push('act');
  post({
    type: 'marivex:miniapp-agent-ready',
    schemaVersion: SCHEMA,
    appId: host.appId,
    capabilities,
    actions: exposed.actions,
  });
}

function expose({observe, act, actions} = {}) {
  if (typeof observe !== 'function' && typeof act !== 'function') return false;
  exposed.observe = typeof observe === 'function' ? observe : null;
  exposed.act = typeof act === 'function' ? act : null;
  const names = (Array.isArray(actions) ? actions : [])
    .filter((name) => typeof name === 'string')
    .map((name) => name.trim())
    .filter((name) => /^[\x20-\x7e]{1,48}$/.test(name));
  exposed.actions = [...new Set(names)].slice(0, 32);
  announceAgentBridge();
  return true;
}

const KEYS = {
  space: ' ',
  spacebar: ' ',
  esc: 'Escape',
  return: 'Enter',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  up: 'ArrowUp',
  down: 'ArrowDown',
};
const MODIFIERS = ['Alt', 'Control', 'Meta', 'Shift'];

function codeOf(key) {
  if (key === ' ') return 'Space';
  if (/^[a-z]$/i.test(key)) return 'Key' + key.toUpperCase();
  return /^[0-9]$/.test(key) ? 'Digit' + key : key;
}

async function pressKey(action) {
  const wanted = typeof action === 'string' ? action : String((action && action.key) || '');
  const key = KEYS[wanted.toLowerCase()] || wanted;
  if (!key) throw new Error('Input requires a non-empty key');
  const holdMs = Math.min(2000, Math.max(0, Number(action && action.holdMs) || 0));
  const modifiers = (action && action.modifiers) || action || {};
  const held = (name) =>
    Array.isArray(modifiers) ? modifiers.includes(name) : Boolean(modifiers[name]);
  const target = document.activeElement || document.body;
  const send = (type) =>
    target.dispatchEvent(new KeyboardEvent(type, {
      key,
      code: codeOf(key),
      bubbles: true,
      cancelable: true,
      altKey: held('alt'),
      ctrlKey: held('control'),
      metaKey: held('meta'),
      shiftKey: held('shift'),
    }));
  send('keydown');
  if (!MODIFIERS.includes(key)) send('keypress');
  await new Promise((resolve) => setTimeout(resolve, holdMs));
  send('keyup');
  return {accepted: true, key, holdMs};
}

const agentMethods = {
  async observe() {
    return {state: exposed.observe ? await exposed.observe() : null, auto: snapshot()};
  },
  async act(action) {
    if (exposed.act) return exposed.act(action);
    throw new Error("This Spark does not expose 'act'. Input actions and autoplay through " +
      'key/click remain available.');
  },
  input: pressKey,
};

async function answerAgent({schemaVersion, requestId, method, action}) {
  const tools = window.sparkAgentTools;
  if (!exposed[method] && tools && tools.handles(method)) return; // they answer
  const answer = {type: 'marivex:miniapp-agent-response', requestId};
  try {
    if (schemaVersion !== SCHEMA) throw new Error('Unsupported agent bridge schema version');
    if (!Object.prototype.hasOwnProperty.call(agentMethods, method)) {
      throw new Error('Unsupported bridge method: ' + method);
    }
    post({...answer, ok: true, value: await agentMethods[method](action)});
  } catch (error) {
    post({...answer, ok: false, error: textOf(error)});
  }
}

// ---- The interface for pages

const worker = (method, params = {}) => rpc('worker.call', {method, params});
const withParams = (area, names) =>
  Object.fromEntries(names.map((name) => [name, (params) => rpc(area + name, params)]));
const job = (name) => (jobId) => rpc('bus.schedule.' + name, {jobId});
const onPath = (name) => (path, options) => worker('fs.' + name, {path, ...options});
const writesText = (name) => (path, data, options) =>
  worker('fs.' + name, {path, data: typeof data === 'string' ? data : String(data), ...options});

const storage = {
  get: (key) => worker('storage.get', {key}),
  set: (key, value) => worker('storage.set', {key, value}),
};

const app = {
  appId: host.appId,
  appDataDir: host.appDataDir,
  workspaceDir: host.workspaceDir,
  platform: host.platform,
  mode: 'hosted',
  get appearanceMode() { return appearanceMode; },
  get locale() { return locale; },
  get surface() { return surface(); },
  get ui() { return window.sparkUI; },
  on,
  off,
  onActivate: (handler) => lifecycle.activate.add(handler),
  onDeactivate: (handler) => lifecycle.deactivate.add(handler),
  onAppearanceChange: (handler) => on('appearanceChange', handler),
  onLocaleChange: (handler) => on('localeChange', handler),
  t(table, fallback = '') {
    const texts = table || {};
    const chosen = [locale, locale.startsWith('zh') ? 'zh-CN' : 'en-US', 'en-US', 'zh-CN']
      .concat(Object.keys(texts).slice(0, 1))
      .find((name) => texts[name] !== undefined);
    return chosen === undefined ? fallback : texts[chosen];
  },
  call: worker,
  fs: {
    readFile: onPath('readFile'),
    writeFile: writesText('writeFile'),
    appendFile: writesText('appendFile'),
    readdir: onPath('readdir'),
    stat: onPath('stat'),
    mkdir: onPath('mkdir'),
    rm: onPath('rm'),
    copyFile: (src, dst) => worker('fs.copyFile', {src, dst}),
    rename: (oldPath, newPath) => worker('fs.rename', {oldPath, newPath}),
  },
  shell: {
    exec: (command, options) =>
      worker('shell.exec', {[Array.isArray(command) ? 'args' : 'command']: command, ...options}),
  },
  net: {
    fetch: (url, options) =>
      worker('net.fetch', url && typeof url === 'object' ? {...url, ...options} : {url, ...options}),
  },
  os: {info: () => worker('os.info')},
  storage,
  system: {
    openExternal: (url) => rpc('system.openExternal', {url}),
    revealInFolder: (path) => rpc('system.revealInFolder', {path}),
  },
  dialog: withParams('dialog.', ['open', 'save', 'message']),
  bus: {
    call: rpc,
    items: withParams(
      'bus.items.', ['list', 'read', 'get', 'create', 'update', 'comment', 'close']),
    workspace: {
      ...withParams('bus.workspace.', ['read', 'active', 'list', 'subscribe']),
      unsubscribe: () => rpc('bus.workspace.unsubscribe', {}),
    },
    schedule: {
      ...withParams('bus.schedule.', ['register', 'list']),
      pause: job('pause'),
      resume: job('resume'),
      trigger: job('trigger'),
      cancel: (which) =>
        rpc('bus.schedule.cancel', typeof which === 'string' ? {jobId: which} : which),
    },
    onEvent: (handler) => on('bus:event', handler),
    offEvent: (handler) => off('bus:event', handler),
  },
  ai: {
    complete: (prompt, options) => rpc('ai.complete', {prompt, ...options}),
    chat: chatWithModel,
    cancel: (streamId) => rpc('ai.cancel', {streamId}),
    getModels: () => rpc('ai.getModels', {}),
  },
  agent: {
    ensureSession: (options) => rpc('agent.ensureSession', options),
    createSession: ({sessionId, ...options} = {}) => rpc('agent.ensureSession', options),
    run: runAgent,
    cancel: (sessionId, turnId) => rpc('agent.cancel', {sessionId, turnId}),
    turnText: (sessionId, turnId) => rpc('agent.turnText', {sessionId, turnId}),
    cancelStaleRuns: () => rpc('agent.cancelStaleRuns', {}),
    onEvent: (handler) => on('agent:event', handler),
    offEvent: (handler) => off('agent:event', handler),
    expose,
  },
  deck: withParams('deck.', ['renderPage']),
  chat: {
    claimComposer: (options) => rpc('chat.claimComposer', options),
    releaseComposer: () => rpc('chat.releaseComposer', {}),
    clearSession: () => rpc('chat.clearSession', {}),
    focusSession: (sessionId) => rpc('chat.focusSession', {sessionId}),
    setComposerDraft: (text) => rpc('chat.setComposerDraft', {text}),
    onUserMessage: (handler) => on('chat:userMessage', handler),
    offUserMessage: (handler) => off('chat:userMessage', handler),
  },
  clipboard: {
    writeText: (text) => rpc('clipboard.writeText', {text}),
    readText: () => rpc('clipboard.readText', {}),
  },
  notifications: {system: (title, body) => rpc('notifications.system', {title, body})},
  chrome: {
    onAction: (handler) => on('chrome:action', handler),
    offAction: (handler) => off('chrome:action', handler),
  },
};

window.app = app;
if (!window.spark) {
  window.spark = {
    version: '2.0.0',
    get surface() { return surface(); },
    theme: {get colorScheme() { return appearanceMode; }},
    storage,
    get ui() { return window.sparkUI; },
    app,
  };
}
root.setAttribute('data-marivex-appearance-mode', appearanceMode);
announceAgentBridge();
post({method: 'marivex/request-appearance'});
post({method: 'marivex/request-locale'});
