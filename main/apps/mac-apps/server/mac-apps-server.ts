import { macAppNamed } from '../../../base/mac/mac-apps.ts'
import { createBackend } from './backend.ts'
import { serveMacApp } from './serve-mac-app.ts'

// The main file of a separate program, which serves the Mac app named by its last argument.

const name = process.argv.at(-1) ?? ''
const app = macAppNamed(name)
if (app) serveMacApp(app, createBackend({ helper: process.env['TESSELWICK_MAC_HELPER'] }))
else {
  process.stderr.write(`No app of the Mac is served as "${name}".\n`)
  process.exitCode = 1
}
