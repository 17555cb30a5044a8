// `npm test`: runs every test, or only the files and options after `--`.
import { spawn } from 'node:child_process'
import { buildApp } from '../build-app.ts'
import { ensurePrograms } from '../programs.ts'

// npm takes this away itself. With it, vitest would run all tests.
const asked = process.argv.slice(2).filter((word, at) => at > 0 || word !== '--')

if (ensurePrograms({ forTests: true }) && (await buildApp())) {
  const run = spawn(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...asked], { stdio: 'inherit' })
  run.once('exit', (code) => {
    process.exitCode = code ?? 1
  })
} else {
  console.log('\n0 passed, 1 failed')
  process.exitCode = 1
}
