import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** Loaded before the app: a keyring that keeps its texts in a file, because computers that run tests have none. */
const KEYRING = `
const { readFileSync, writeFileSync } = require('node:fs')
const Module = require('node:module')
const file = process.env.TEST_KEYRING
const all = () => { try { return JSON.parse(readFileSync(file, 'utf8')) } catch { return {} } }
class AsyncEntry {
  constructor(service, name) { this.name = service + '/' + name }
  async getPassword() { return all()[this.name] }
  async setPassword(text) { writeFileSync(file, JSON.stringify({ ...all(), [this.name]: text })) }
}
const load = Module._load
Module._load = (request, ...rest) => (request === '@napi-rs/keyring' ? { AsyncEntry } : load(request, ...rest))
`

/** Opens the given page and follows its redirects. */
const BROWSER = `#!${process.execPath}
fetch(process.argv[2]).then((page) => page.text())
`

/** An environment for `startApp` with a keyring, and with a system browser that completes sign-ins by itself. */
export function withKeyringAndBrowser(home: string): Record<string, string> {
  const keyring = path.join(home, 'keyring.cjs')
  writeFileSync(keyring, KEYRING)
  // This folder is the first on the person's `PATH`.
  mkdirSync(path.join(home, 'bin'), { recursive: true })
  writeFileSync(path.join(home, 'bin/xdg-open'), BROWSER, { mode: 0o755 })
  return {
    NODE_OPTIONS: `--require ${keyring}`,
    TEST_KEYRING: path.join(home, 'keyring.json'),
  }
}
