/*
 * Prints a word once the build or the locked work has begun, and the outcome at the end, so a
 * parent process can kill it between the two.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { buildOnce } from './build-once.ts'
import { withMachineLock } from './machine-lock.ts'

// A separate process that builds a folder, or takes a lock and keeps it: `node build-once.fixture.ts build|hold <path>`.

const [task, place] = process.argv.slice(2)

/**
 * The file written last stands for the whole folder: a build cut off after `second` is not usable.
 */
const wholeFolder = (folder: string) => existsSync(path.join(folder, 'last'))

if (task === 'build') {
  const failure = await buildOnce(place, wholeFolder, async (building) => {
    mkdirSync(building)
    console.log('building')
    for (const name of ['first', 'second', 'last']) {
      writeFileSync(path.join(building, name), String(process.pid))
      await pause(50)
    }
    return undefined
  })
  console.log(failure?.output ?? 'built')
} else {
  const held = await withMachineLock(place, async () => {
    console.log('held')
    await pause(60_000)
    return true
  })
  console.log(held ?? 'taken')
}
