// `npm run check`: types, lint with the arrows between rooms, exports that nobody imports, and format, side by side.
import { spawn } from 'node:child_process'

const CHECKS = {
  Types: ['tsc'],
  Lint: ['oxlint', '--type-aware'],
  Exports: ['node', 'build/unused-exports.ts'],
  Format: ['oxfmt', '--check', '.'],
}

async function check(name: string, [program, ...args]: string[]) {
  const began = performance.now()
  const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], shell: process.platform === 'win32' })
  let said = ''
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text: string) => (said += text))
  const code = await new Promise((resolve) => child.once('close', resolve).once('error', resolve))
  const time = `${((performance.now() - began) / 1000).toFixed(1)} s`
  if (code === 0) console.log(`${name}: in order (${time})`)
  else console.error(`${said.trim()}\n${name}: not in order (${time})`)
  return code === 0
}

const went = await Promise.all(Object.entries(CHECKS).map(([name, line]) => check(name, line)))
if (!went.every(Boolean)) process.exitCode = 1
