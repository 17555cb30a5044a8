// All commands in package.json start here: `node build/command.mjs start` runs build/commands/start.ts.
import { statSync } from 'node:fs'
import { installPackages, root, runInside } from './prepare.mjs'

const [name, ...args] = process.argv.slice(2)
if (Number.parseInt(process.versions.node, 10) < 20) {
  console.error(`Tesselwick needs Node.js 20 or newer to set itself up; this is ${process.versions.node}.`)
  process.exit(1)
}
const { SUDO_UID: caller } = process.env
if (process.getuid?.() === 0 && caller && caller !== '0' && statSync(root).uid === Number(caller)) {
  console.error(`Run this without sudo: what root makes in ${root} would be closed to you afterwards.`)
  process.exit(1)
}
// The command below receives the same Ctrl+C and decides how to end.
process.on('SIGINT', () => {})
process.exitCode = installPackages() ? runInside(`build/commands/${name}.ts`, args) : 1
