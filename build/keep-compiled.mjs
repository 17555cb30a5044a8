// Loaded ahead of a command, whose TypeScript files are then compiled once and not each time. It holds for this process alone: an
// environment variable would reach the programs that agents run.
import { enableCompileCache } from 'node:module'
import path from 'node:path'

enableCompileCache(path.join(import.meta.dirname, '../dist/.compiled'))
