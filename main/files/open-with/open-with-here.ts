import path from 'node:path'
import { runProgram } from '../../base/run-program.ts'
import { thisDisk } from '../disk/disk.ts'
import { createOpenWith } from './open-with.ts'
import { storeIcon } from './stored-icons.ts'

let opened: { userDataDir: string; here: ReturnType<typeof openPrograms> } | undefined

/** The programs of this computer. What is known about them is kept in the app's own data. */
export function openWithHere(userDataDir: string) {
  if (opened?.userDataDir !== userDataDir) opened = { userDataDir, here: openPrograms(userDataDir) }
  return opened.here
}

function openPrograms(userDataDir: string) {
  const iconDirectory = path.join(userDataDir, 'file-open-icons')
  const openWith = createOpenWith({
    cacheFile: path.join(userDataDir, 'file-open-targets.json'),
    disk: thisDisk,
    environment: process.env,
    now: Date.now,
    platform: process.platform,
    run: runProgram,
    storeIcon: (picture, extension) => storeIcon(picture, extension, iconDirectory),
  })
  return { iconDirectory, openWith }
}
