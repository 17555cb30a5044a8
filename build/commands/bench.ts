// `npm run bench`: runs every `*.bench.ts` of the project, or those whose path holds one of the words that follow `--`.
// One after another, since measures side by side would disturb each other.
import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { buildApp } from '../build-app.ts'
import { ensurePrograms } from '../programs.ts'

const words = process.argv.slice(2)
const files = globSync('{build,bridge,main,packages,page-editor,src,tests}/**/*.bench.ts', { exclude: (name) => name === 'node_modules' })
  .filter((file) => !words.length || words.some((word) => file.includes(word)))
  .toSorted()

if (ensurePrograms({ forTests: true }) && (await buildApp())) {
  for (const file of files) {
    const { status } = spawnSync(process.execPath, [file], { stdio: 'inherit' })
    if (status !== 0) process.exitCode = 1
  }
} else process.exitCode = 1
