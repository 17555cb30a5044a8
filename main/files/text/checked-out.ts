import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { createGitCheck } from '../../base/files/git-index.ts'

const GIT_WAIT_MS = 2000
const LOOK_AGAIN_MS = 50

/** Whether git has what a file holds now, as after a change of the branch. Git only notes that once it has written all files. */
export async function isCheckedOut(at: string): Promise<boolean> {
  let folder = path.dirname(at)
  while (!existsSync(path.join(folder, '.git'))) {
    if (folder === path.dirname(folder)) return false
    folder = path.dirname(folder)
  }
  for (const begun = Date.now(); existsSync(path.join(folder, '.git/index.lock')) && Date.now() - begun < GIT_WAIT_MS;)
    await pause(LOOK_AGAIN_MS)
  const { mtimeMs: writtenAt, size } = await stat(at)
  return createGitCheck()(at, { size, writtenAt })
}
