import { open, stat } from 'node:fs/promises'
import path from 'node:path'
import { CaptureMetaSchema, type Capture, type CaptureMeta } from '../../../src/shared/captures.ts'
import { getCaptureEnvironment } from '../exceptions/environment.ts'
import { CAPTURE_NAME_PATTERN, capturesFolderIn } from '../../base/captures-folder.ts'
import { readCaptureText } from './png-text.ts'

/**
 * How much of a file is read for what it says about itself: the longest text that a window can send, with each character of it written
 * as an escape, and the picture's head.
 */
const HEAD_BYTES = 256 * 1024

export const capturesDir = (): string => capturesFolderIn(getCaptureEnvironment().userDataDir)
/** The pictures as they were before their first edit. */
export const originalsDir = (): string => path.join(capturesDir(), '../originals')
/** The captures that were moved to the Trash, for as long as that can be undone. */
export const trashedDir = (): string => path.join(capturesDir(), '../trashed')

/** By the time in which it was taken; `attempt` counts those of the same moment. */
export function nameFor(takenAt: number, attempt: number): string {
  const moment = new Date(takenAt).toISOString().slice(0, -1).replaceAll(/[T:.]/g, '-')
  return `capture-${moment}${attempt ? `-${attempt}` : ''}.png`
}

/** A name that leads to no other folder. */
export function checkedName(name: string): string {
  if (!CAPTURE_NAME_PATTERN.test(name)) throw new Error('Not the name of a capture')
  return name
}

export const capturePath = (name: string): string => path.join(capturesDir(), checkedName(name))

/** What a capture says about itself; nothing where that does not read back. */
export async function readMeta(file: string): Promise<CaptureMeta | undefined> {
  const handle = await open(file)
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0)
    return CaptureMetaSchema.safeParse(readCaptureText(buffer.subarray(0, bytesRead))).data
  } finally {
    await handle.close()
  }
}

/** A capture as it lies in the folder. */
export async function readCapture(name: string): Promise<Capture> {
  const file = capturePath(name)
  const [{ mtimeMs }, meta] = await Promise.all([stat(file), readMeta(file)])
  return { name, stamp: mtimeMs, ...(meta && { meta }) }
}
