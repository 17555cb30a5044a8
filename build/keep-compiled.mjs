// Loaded before a command, so that its TypeScript files are only compiled once. This only affects the current process: an
// environment variable would reach the programs that agents run.
import { enableCompileCache } from 'node:module'
import path from 'node:path'

enableCompileCache(path.join(import.meta.dirname, '../dist/.compiled'))
