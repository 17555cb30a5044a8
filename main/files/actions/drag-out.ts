import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { z } from 'zod'
import type { Disk } from '../disk/disk.ts'
import { isRefusedByName, type ViewRule } from '../view-rule.ts'

/** Sent by a window when a drag of files begins. The window is blocked until the answer arrives. */
const START_FILE_DRAG_CHANNEL = 'drag-files'
/** The paths, the dragged one first. */
const StartFileDragSchema = z.array(z.string())
/** Sent by a window as the person presses something that can be dragged. */
const PREPARE_CHANNEL = 'prepare-drag'
const PrepareDragSchema = z.object({ key: z.number(), files: StartFileDragSchema })

/** A disk that takes longer isn't waited for. Its files are dragged without a check. */
const LOOK_MS = 1500

/** Whoever presses a file may only want to open it, so no more than this is copied for a drag that may follow. */
const COPIED_AT_PRESS_BYTES = 10 * 1024 * 1024

type DragServices = {
  disk: Disk
  /** Where other programs find a file, which may be a copy. Rejects if there is none, or if it would be larger than `mostBytes`. */
  pathForOthers: (file: string, wanted?: { mostBytes: number }) => Promise<string>
  /** Which files are the app's own data. Pages get none of these. */
  viewRule: () => ViewRule
  desktop: () => { capabilities: Pick<Desktop['capabilities'], 'system'> }
  platform?: NodeJS.Platform
  lookMs?: number
}

type DragBridge = {
  answerSync: (name: string, handler: (value: unknown) => unknown) => void
  hear: (name: string, handler: (value: unknown, from: { window: Pick<AppWindow, 'handFiles'> }) => unknown) => void
}

/**
 * Returns what a drag carries out of a window, by type: the files that exist at this moment, or undefined if there are none. By then the
 * window's page already has the files themselves, for programs that don't take text.
 */
export function registerFileDragHandler(
  { answerSync, hear }: DragBridge,
  { desktop, disk, lookMs = LOOK_MS, pathForOthers, platform = process.platform, viewRule }: DragServices,
): void {
  hear(PREPARE_CHANNEL, async (value, { window }) => {
    const { files, key } = PrepareDragSchema.parse(value)
    const rule = viewRule()
    const signal = AbortSignal.timeout(lookMs)
    const isOpen = async (at: string) => {
      const real = await disk.look('realPath', { at }, undefined, signal).catch(() => undefined)
      return real !== undefined && ![at, real].some((one) => isRefusedByName(one, rule, platform))
    }
    const open = await Promise.all(files.map(isOpen))
    const here = await given(
      files.filter((_, index) => open[index]),
      { mostBytes: COPIED_AT_PRESS_BYTES },
    )
    if (here.length) await window.handFiles(key, here)
  })

  /** Leaves out what can't be copied. */
  const given = async (files: readonly string[], wanted?: { mostBytes: number }) =>
    (await Promise.all(files.map((file) => pathForOthers(file, wanted).catch(() => [])))).flat()

  const kindOf = (at: string, signal: AbortSignal) =>
    disk.look('regularFile', { at }, undefined, signal).then(
      (file) => (file ? 'file' : 'other'),
      () => (signal.aborted ? 'other' : 'gone'),
    )

  answerSync(START_FILE_DRAG_CHANNEL, async (value) => {
    const paths = await given(StartFileDragSchema.safeParse(value).data ?? [])
    const signal = AbortSignal.timeout(lookMs)
    const found = await Promise.all(paths.map(async (path) => ({ path, kind: await kindOf(path, signal) })))
    const here = found.filter(({ kind }) => kind !== 'gone')
    if (!here.length) return {}
    return desktop().capabilities.system?.dragFiles(here.map(({ kind, path }) => ({ path, isFolder: kind !== 'file' }))) ?? {}
  })
}
