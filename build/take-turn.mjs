// Plain JavaScript without packages, because the command that installs them needs this too.
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** No installation or build takes longer. If the owner was killed, another process may have its number now. */
const TURN_AT_MOST_MS = 10 * 60_000
const LOOK_EVERY_MS = 200

const turnIn = (folder) => path.join(folder, '.turn')
/** Whether another command is installing or building here. */
export const isTurnTaken = (folder) => existsSync(turnIn(folder)) && !isOver(turnIn(folder))

/**
 * Waits until no other command is installing or building here, because they would delete each other's files. Returns a function that lets
 * the next one start.
 */
export function takeTurn(folder) {
  const file = turnIn(folder)
  const own = `${file}-${process.pid}`
  try {
    mkdirSync(folder, { recursive: true })
    // Linking the file into place means that it never exists without its number.
    writeFileSync(own, String(process.pid))
  } catch (error) {
    const project = path.dirname(folder)
    const advice = {
      EACCES: `Another account has worked here, such as root. Make the files yours with:\nsudo chown -R "$USER" '${project}'`,
      ENOSPC: `The disk of this folder is full. Free some room, then run the same command again.\n${project}`,
    }[error.code]
    if (advice === undefined) throw error
    // An empty file is left on a full disk.
    rmSync(own, { force: true })
    console.error(advice)
    process.exit(1)
  }
  try {
    for (let hasSaid = false; !links(own, file);) {
      if (isOver(file)) {
        rmSync(file, { force: true })
        continue
      }
      if (!hasSaid) console.log('Waiting for another command that installs or builds …')
      hasSaid = true
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LOOK_EVERY_MS)
    }
  } finally {
    rmSync(own, { force: true })
  }
  return () => rmSync(file, { force: true })
}

function links(from, to) {
  try {
    linkSync(from, to)
    return true
  } catch (error) {
    if (error.code === 'EEXIST') return false
    throw error
  }
}

function isOver(file) {
  try {
    if (Date.now() - statSync(file).mtimeMs > TURN_AT_MOST_MS) return true
    return !process.kill(Number(readFileSync(file, 'utf8')), 0)
  } catch (error) {
    return error.code === 'ESRCH' // Given back just now, or owned by another person's process.
  }
}
