import { readFileSync, rmSync, statSync, utimesSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { DesktopOptions } from '@tesselwick/desktop/index.ts'
import { processMark } from '@tesselwick/shared/processes/running-process.ts'
import { IS_DEVELOPMENT } from './build.ts'

const BUILT = path.resolve(import.meta.dirname, IS_DEVELOPMENT ? '../../../dist' : '..')

/** The interface as it was built last. */
export function builtInterface(): Pick<DesktopOptions, 'interfaceFolder' | 'page' | 'firstScript'> {
  const interfaceFolder = path.join(BUILT, 'client')
  const newest = JSON.parse(readFileSync(path.join(interfaceFolder, 'start.json'), 'utf8')) as Pick<DesktopOptions, 'page' | 'firstScript'>
  return { interfaceFolder, ...newest }
}

/**
 * Leaves this app's process id beside its build, in a file as old as that. Builds in the same folder then keep the files that the app may
 * still load. An installed app has a folder in which nothing is built.
 */
export function holdOwnFiles(): void {
  const began = ['.client-began', '.main-began'].map((name) => statSync(path.join(BUILT, name), { throwIfNoEntry: false })?.mtime)
  const oldest = began.reduce((one, other) => (one && other && one < other ? one : other))
  if (!oldest) return
  const note = path.join(BUILT, '.apps', String(process.pid))
  try {
    mkdirSync(path.dirname(note), { recursive: true })
    writeFileSync(note, processMark())
    utimesSync(note, oldest, oldest)
    process.once('exit', () => rmSync(note, { force: true }))
  } catch {
    // Another account has built the app. Its files still stay for a day.
  }
}
