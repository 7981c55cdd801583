// Runs the worker of a Spark: what "source/worker.js" exports are the methods that can be called.
// Requests come in on standard input, one JSON object a line; answers and events go out on
// standard error. What the worker prints on standard output is lost. Programs that it runs write to
// standard error as well, perhaps half a line: so each message begins a line of its own.
'use strict';

const fs = require('fs');
const path = require('path');
const readline = require('readline');

const file = path.join(process.cwd(), 'source', 'worker.js');
const send = (message) => process.stderr.write('\n' + JSON.stringify(message) + '\n');
const textOf = (error) => (error && error.message ? error.message : String(error));

globalThis.rpcEmit = (event, data) => send({event, data: data === undefined ? null : data});

let methods = {};
let fault = null;
try {
  if (fs.existsSync(file)) methods = require(file) || {};
} catch (error) {
  fault = 'Failed to load source/worker.js: ' + textOf(error);
}

// The daemon keeps the storage, so that pages and workers see the same.
let lastStorageCall = 0;
const storageCalls = new Map();
const callStorage = (method, params) =>
  new Promise((resolve, reject) => {
    const id = 'storage-' + ++lastStorageCall;
    storageCalls.set(id, {resolve, reject});
    send({hostRequest: 'storage', id, method, params});
  });

// The worker may export an object of a class. What every object has is no method of his.
const isMethod = (name) =>
  typeof methods[name] === 'function' &&
  (Object.prototype.hasOwnProperty.call(methods, name) || !(name in Object.prototype));

async function call(method, params) {
  if (fault) throw new Error(fault);
  if (isMethod(method)) {
    return methods[method](params === undefined ? {} : params);
  }
  if (method === 'storage.get' || method === 'storage.set') return callStorage(method, params);
  throw new Error('Unknown method: ' + method);
}

async function answer({id, method, params}) {
  try {
    const result = await call(method, params);
    send({id, result: result === undefined ? null : result});
  } catch (error) {
    send({id, error: {code: -32603, message: textOf(error)}});
  }
}

send({id: '__ready', result: {pid: process.pid, version: process.version}});

readline
  .createInterface({input: process.stdin, crlfDelay: Infinity})
  .on('line', (line) => {
    let message;
    try {
      message = JSON.parse(line);
    } catch {
      return;
    }
    if (!message || typeof message !== 'object') return;
    if (typeof message.hostResponse === 'string') {
      const waiting = storageCalls.get(message.hostResponse);
      storageCalls.delete(message.hostResponse);
      if (!waiting) return;
      if (message.error) waiting.reject(new Error(message.error));
      else waiting.resolve(message.result);
    } else if (message.id && message.method) {
      answer(message);
    }
  });
// When the input ends, so does the script, as soon as it has nothing left to do: many workers answer
// first and save a moment later.
