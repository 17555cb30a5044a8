import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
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
  const programs = path.join(home, 'programs')
  mkdirSync(programs, { recursive: true })
  const browser = path.join(programs, 'xdg-open')
  writeFileSync(browser, BROWSER)
  chmodSync(browser, 0o755)
  // The app uses the `PATH` of the person's own shell.
  writeFileSync(path.join(home, '.profile'), `export PATH="${programs}:$PATH"\n`)
  return {
    NODE_OPTIONS: `--require ${keyring}`,
    PATH: `${programs}:${process.env.PATH}`,
    TEST_KEYRING: path.join(home, 'keyring.json'),
  }
}
