import { setTimeout as pause } from 'node:timers/promises'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import { z } from 'zod'
import { COMPUTER_FILE_HOST } from '../../../src/shared/app-files.ts'
import type { Disk } from '../disk/disk.ts'

/** What a window asks as a drag of files begins; it stands still until the answer comes. */
export const START_FILE_DRAG_CHANNEL = 'drag-files'
/** The paths, the dragged one first. */
const StartFileDragSchema = z.array(z.string())

/** A disk that takes longer is not waited for: what it holds is taken along unseen. */
const LOOK_MS = 1500

type DragServices = {
  disk: Disk
  desktop: () => Pick<Desktop, 'origin'> & { capabilities: Pick<Desktop['capabilities'], 'system'> }
  platform?: NodeJS.Platform
  lookMs?: number
}

/** Answers what a drag carries out of a window, by type: the files that are there at this moment. Nothing where there are none. */
export function registerFileDragHandler(
  { answerSync }: { answerSync: (name: string, handler: (value: unknown) => unknown) => void },
  { desktop, disk, lookMs = LOOK_MS, platform = process.platform }: DragServices,
): void {
  const kindOf = (at: string) =>
    Promise.race([
      disk.look('regularFile', { at }).then(
        (file) => (file ? 'file' : 'other'),
        () => 'gone',
      ),
      pause(lookMs, 'other', { ref: false }),
    ])

  answerSync(START_FILE_DRAG_CHANNEL, async (value) => {
    const paths = StartFileDragSchema.safeParse(value).data ?? []
    const found = await Promise.all(paths.map(async (path) => ({ path, kind: await kindOf(path) })))
    const here = found.filter(({ kind }) => kind !== 'gone')
    if (!here.length) return {}
    const { capabilities, origin } = desktop()
    const pathInAddress = (path: string) => (platform === 'win32' ? path.replaceAll('\\', '/') : path.slice(1))
    const files = here.map(({ kind, path }) => ({
      path,
      // Of a folder nobody can fetch a copy.
      ...(kind === 'file' && { address: origin.addressOf(COMPUTER_FILE_HOST, pathInAddress(path)) }),
    }))
    return capabilities.system?.dragFiles(files) ?? {}
  })
}
