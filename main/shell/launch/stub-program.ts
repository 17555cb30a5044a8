import { chmodSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { writeWholeFile } from '../../base/write-whole-file.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

/** Puts a program among the app's own that says why there is none of this name, and fails. */
export function writeStub(name: string, message: string, platform: NodeJS.Platform = process.platform): void {
  const { bin } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(bin, { recursive: true })
  const file = path.join(bin, platform === 'win32' ? `${name}.cmd` : name)
  writeWholeFile(file, platform === 'win32' ? batchText(message) : scriptText(message))
  if (platform !== 'win32') chmodSync(file, 0o755)
}

const scriptText = (message: string) => `#!/bin/sh\ncat >&2 <<'EOF'\n${message}\nEOF\nexit 127\n`

/** A percent sign is doubled: a caret before it would be printed. */
function batchText(message: string) {
  const echoed = message.split('\n').map((line) => `ECHO ${line.replace(/[&|<>^]/g, '^$&').replaceAll('%', '%%')} 1>&2`)
  return ['@ECHO OFF', ...echoed, 'EXIT /B 127', ''].join('\r\n')
}

const made = new Set<string>()

/** Scripts find these by name, where the commands of the shell do not reach. */
export function ensureAppStubs(names: readonly string[]): void {
  for (const name of names) {
    const key = `${getWorkspaceConfig().runtimeDir}\0${name}`
    if (made.has(key)) continue
    writeStub(name, STUB_MESSAGES[name] ?? `${name} is a command of the agent's shell. Run it there, not from a program or a script.`)
    made.add(key)
  }
}

const STUB_MESSAGES: Partial<Record<string, string>> = {
  'agent-browser':
    'agent-browser is a command of the agent\'s shell, and no program finds it. In a Python script, "import tesselwick" and use tesselwick.call("browser.run", words=["open", "<url>"]); in a Node.js script, await tesselwick.call("browser.run", { words: ["open", "<url>"] }). Or run it as a shell command of its own.',
  tesselwick:
    'tesselwick is a command of the agent\'s shell, and no program finds it. In a Python script, "import tesselwick" and use tesselwick.call("<capability>", ...); in a Node.js script, await tesselwick.call("<capability>", { ... }). Or run it as a shell command of its own.',
}
