// Plain JavaScript without a package, since the first to take a turn is the command that installs them.
import { linkSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** No installation or build takes longer; an owner that was ended may have left its number to another process. */
const TURN_AT_MOST_MS = 10 * 60_000
const LOOK_EVERY_MS = 200

/**
 * Waits until no other command installs or builds here, and answers what lets the next one in. Side by side they would take
 * away each other's files.
 */
export function takeTurn(folder) {
  const file = path.join(folder, '.turn')
  const own = `${file}-${process.pid}`
  try {
    mkdirSync(folder, { recursive: true })
    // Linked in place, the file is never seen without its number.
    writeFileSync(own, String(process.pid))
  } catch (error) {
    if (error.code !== 'EACCES') throw error
    const project = path.dirname(folder)
    console.error(`Another account has worked here, such as root. Make the files yours with:\nsudo chown -R "$USER" '${project}'`)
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
