import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { mxcRequest, windowsCommandLine, type MxcPolicy } from './request.ts'

/** As much of a request as Windows takes on a command line, with room for the rest. */
export const MXC_INLINE_LIMIT = 24_000

type MxcStart = {
  launcher: string
  program: string
  args: readonly string[]
  policy: MxcPolicy
  cwd?: string | undefined
  env: Record<string, string | undefined>
  isVerbatim?: boolean | undefined
  /** The environment holds what opens the app to this one program: no command line may show it. */
  isPrivate?: boolean
  /** A folder that no program of an agent reaches. */
  requestsDir: string
}
/** `requestFile` holds the program's whole environment, and is to be deleted as soon as the launcher has read it. */
type MxcLaunch = { file: string; args: string[]; requestFile?: string }

/** What to start for a program that the launcher holds to a policy. */
export function mxcLaunch({ args, isPrivate = false, isVerbatim, launcher, program, requestsDir, ...held }: MxcStart): MxcLaunch {
  const request = Buffer.from(JSON.stringify(mxcRequest({ ...held, commandLine: windowsCommandLine(program, args, isVerbatim) })))
  const inline = request.toString('base64')
  if (!isPrivate && inline.length <= MXC_INLINE_LIMIT) return { file: launcher, args: ['--config-base64', inline] }
  removeForgotten(requestsDir)
  mkdirSync(requestsDir, { recursive: true, mode: 0o700 })
  // One for each start: the next program neither finds a half-written one nor loses its own to this one's end.
  const requestFile = path.join(requestsDir, `private-${randomUUID()}.json`)
  try {
    writeFileSync(requestFile, request, { flag: 'wx', mode: 0o600 })
  } catch (error) {
    rmSync(requestFile, { force: true })
    throw error
  }
  return { file: launcher, args: ['--config', requestFile], requestFile }
}

/** The launcher has read its request long before. */
const REQUEST_READ_WITHIN_MS = 60_000

/** Deletes a request once its program has ended, or has surely been started. */
export function removeOnceRead(requestFile: string, exited: Promise<unknown>): void {
  const remove = () => {
    clearTimeout(timer)
    // What stays is deleted by the app's next start.
    rm(requestFile, { force: true }).catch(() => {})
  }
  const timer = setTimeout(remove, REQUEST_READ_WITHIN_MS).unref()
  void exited.then(remove)
}

const swept = new Set<string>()

/** Requests of an app that was ended before it could delete them. */
function removeForgotten(requestsDir: string) {
  if (swept.has(requestsDir)) return
  swept.add(requestsDir)
  try {
    for (const name of readdirSync(requestsDir)) {
      const file = path.join(requestsDir, name)
      if (Date.now() - statSync(file).mtimeMs > REQUEST_READ_WITHIN_MS) rmSync(file, { force: true })
    }
  } catch {
    // There was none yet, or another thread deletes them as well.
  }
}
