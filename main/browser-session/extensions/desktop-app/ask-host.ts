import { spawn, type ChildProcess } from 'node:child_process'
import { endTree } from '../../../base/run-program.ts'
import { extensionOrigin } from '../extension-id.ts'

const LENGTH_BYTES = 4

/**
 * Starts a host program as Chrome does for an extension, sends it one message, and answers the text of its first reply; null where
 * none comes in time. The program never outlives the question.
 */
export function askHost(program: string, id: string, message: unknown, timeoutMs: number): Promise<string | null> {
  return new Promise((resolve) => {
    let child: ChildProcess
    try {
      child = spawn(program, [`${extensionOrigin(id)}/`], {
        stdio: ['pipe', 'pipe', 'ignore'],
        // A group of its own, so that what it starts ends with it.
        detached: process.platform !== 'win32',
        windowsHide: true,
      })
    } catch {
      // It is no program.
      return resolve(null)
    }
    const timer = setTimeout(() => end(null), timeoutMs)
    let received = Buffer.alloc(0)
    let isOver = false
    function end(reply: string | null) {
      if (isOver) return
      isOver = true
      clearTimeout(timer)
      endTree(child, 'SIGKILL', process.platform)
      child.stdout?.destroy()
      resolve(reply)
    }

    child.stdout?.on('data', (chunk: Buffer) => {
      received = Buffer.concat([received, chunk])
      if (received.length < LENGTH_BYTES) return
      const replyEnd = LENGTH_BYTES + received.readUInt32LE()
      if (received.length >= replyEnd) end(received.toString('utf8', LENGTH_BYTES, replyEnd))
    })
    child.on('error', () => end(null))
    // Only now has all of its output come.
    child.on('close', () => end(received.length > LENGTH_BYTES ? received.toString('utf8', LENGTH_BYTES) : null))
    // It may end without reading what it is asked.
    child.stdin?.on('error', () => {})
    const text = Buffer.from(JSON.stringify(message))
    const length = Buffer.alloc(LENGTH_BYTES)
    length.writeUInt32LE(text.length)
    child.stdin?.write(Buffer.concat([length, text]))
  })
}
