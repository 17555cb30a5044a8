import { macAppNamed } from '../../../base/mac/mac-apps.ts'
import { createBackend } from './backend.ts'
import { serveMacApp } from './serve-mac-app.ts'

// The real server, except for the program that runs AppleScript.

const app = macAppNamed(process.argv.at(-1) ?? '')
if (app) serveMacApp(app, createBackend({ osascript: process.env['TEST_OSASCRIPT'] ?? '' }))
