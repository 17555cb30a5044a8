import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import path from 'node:path'
import { mkdirSync, readdirSync, rmSync, writeFileSync, rm } from '../../../base/files/own-data.ts'
import { mxcRequest, windowsCommandLine, type MxcPolicy } from './request.ts'

/** The longest request to pass on a Windows command line, leaving room for the rest. */
export const MXC_INLINE_LIMIT = 24_000

type MxcStart = {
  launcher: string
  program: string
  args: readonly string[]
  policy: MxcPolicy
  cwd?: string | undefined
  env: Record<string, string | undefined>
  isVerbatim?: boolean | undefined
  /** Set if the environment contains secrets that let only this program connect to the app. They must not appear on a command line. */
  isPrivate?: boolean
  /** A folder that agents' programs can't reach. */
  requestsDir: string
}
/** `requestFile` contains the program's whole environment. Delete it as soon as the launcher has read it. */
type MxcLaunch = { file: string; args: string[]; requestFile?: string }

/** The command that starts a program under the launcher, restricted to a policy. */
export function mxcLaunch({ args, isPrivate = false, isVerbatim, launcher, program, requestsDir, ...held }: MxcStart): MxcLaunch {
  const request = Buffer.from(JSON.stringify(mxcRequest({ ...held, commandLine: windowsCommandLine(program, args, isVerbatim) })))
  const inline = request.toString('base64')
  if (!isPrivate && inline.length <= MXC_INLINE_LIMIT) return { file: launcher, args: ['--config-base64', inline] }
  removeForgotten(requestsDir)
  mkdirSync(requestsDir, { recursive: true, mode: 0o700 })
  // Each start has its own file. Otherwise the next program could find an incomplete one, or lose its own when this one ends.
  const requestFile = path.join(requestsDir, `private-${randomUUID()}.json`)
  try {
    writeFileSync(requestFile, request, { flag: 'wx', mode: 0o600 })
  } catch (error) {
    rmSync(requestFile, { force: true })
    throw error
  }
  return { file: launcher, args: ['--config', requestFile], requestFile }
}

/** By then, the launcher has certainly read its request. */
const REQUEST_READ_WITHIN_MS = 60_000

/** Deletes a request once its program has ended or must have started. */
export function removeOnceRead(requestFile: string, exited: Promise<unknown>): void {
  const remove = () => {
    clearTimeout(timer)
    // If this fails, the app's next start deletes it.
    rm(requestFile, { force: true }).catch(() => {})
  }
  const timer = setTimeout(remove, REQUEST_READ_WITHIN_MS).unref()
  void exited.then(remove)
}

const swept = new Set<string>()

/** Deletes requests left behind when the app was killed. */
function removeForgotten(requestsDir: string) {
  if (swept.has(requestsDir)) return
  swept.add(requestsDir)
  try {
    for (const name of readdirSync(requestsDir)) {
      const file = path.join(requestsDir, name)
      if (Date.now() - statSync(file).mtimeMs > REQUEST_READ_WITHIN_MS) rmSync(file, { force: true })
    }
  } catch {
    // There is no such folder yet, or another thread is deleting the files too.
  }
}
