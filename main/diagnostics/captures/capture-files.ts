import { open, stat } from 'node:fs/promises'
import path from 'node:path'
import { CaptureMetaSchema, type Capture, type CaptureMeta } from '../../../src/shared/captures.ts'
import { getCaptureEnvironment } from '../exceptions/environment.ts'
import { CAPTURE_NAME_PATTERN, capturesFolderIn } from '../../base/captures-folder.ts'
import { readCaptureText } from './png-text.ts'

/**
 * How much of a file is read for its metadata: the picture's header and the longest text that a window can send, with every character
 * escaped.
 */
const HEAD_BYTES = 256 * 1024

export const capturesDir = (): string => capturesFolderIn(getCaptureEnvironment().userDataDir)
/** The pictures as they were before their first edit. */
export const originalsDir = (): string => path.join(capturesDir(), '../originals')
/** Captures that were moved to the Trash and can still be restored. */
export const trashedDir = (): string => path.join(capturesDir(), '../trashed')

/** A name made from the time of the capture. `attempt` tells apart captures of the same moment. */
export function nameFor(takenAt: number, attempt: number): string {
  const moment = new Date(takenAt).toISOString().slice(0, -1).replaceAll(/[T:.]/g, '-')
  return `capture-${moment}${attempt ? `-${attempt}` : ''}.png`
}

/** Throws if the name would lead to another folder. */
export function checkedName(name: string): string {
  if (!CAPTURE_NAME_PATTERN.test(name)) throw new Error('Not the name of a capture')
  return name
}

export const capturePath = (name: string): string => path.join(capturesDir(), checkedName(name))

/** A capture's metadata. Undefined if it can't be read. */
export async function readMeta(file: string): Promise<CaptureMeta | undefined> {
  const handle = await open(file)
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
    return CaptureMetaSchema.safeParse(readCaptureText(buffer.subarray(0, bytesRead))).data
  } finally {
    await handle.close()
  }
}

export async function readCapture(name: string): Promise<Capture> {
  const file = capturePath(name)
  const [{ mtimeMs }, meta] = await Promise.all([stat(file), readMeta(file)])
  return { name, stamp: mtimeMs, ...(meta && { meta }) }
}
