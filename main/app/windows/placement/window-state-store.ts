import type { Bounds } from '@tesselwick/desktop/types/windows.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { z } from 'zod'
import { withoutKeys } from '@tesselwick/shared/without-keys.ts'
import { createSettingsStore } from '../../../base/settings-store.ts'
import { isWindowId } from '../../kept-state/kept-state-store.ts'

/** How many closed app windows can be reopened. */
export const MAX_CLOSED_WINDOWS = 10

const StoredBoundsSchema = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() })
const EntrySchema = z.object({ bounds: StoredBoundsSchema.optional(), isMaximized: z.boolean().optional() })
const ids = z
  .array(z.string())
  .default([])
  .transform((all) => all.filter(isWindowId))

/** What this computer remembers about a workspace's windows, apart from their contents. */
const WindowStateSchema = z.object({
  /** By an app window's id, or by the name of any other window. */
  windows: z.record(z.string(), EntrySchema).default({}),
  /** Open windows, with the front one last. */
  openIds: ids,
  /** Windows that the person closed and can reopen, the latest first. */
  closedIds: ids,
  /** In milliseconds since 1970. */
  closedAt: z.record(z.string(), z.number()).default({}),
})

type RememberedPlace = { bounds?: Bounds; isMaximized: boolean }
export type WindowStateStore = ReturnType<typeof createWindowStateStore>

type WindowStateOptions = { folder: string; logger: Pick<Logger, 'warn'>; now?: () => number }

/** Stores the windows' places and order. Windows must work even if the disk can't be written, so failed changes are only logged. */
export function createWindowStateStore({ folder, logger, now = Date.now }: WindowStateOptions) {
  const store = createSettingsStore({ folder, name: 'window-state', schema: WindowStateSchema, title: 'window state' })
  /** Returns whether the change was stored. */
  function change(changed: Partial<z.infer<typeof WindowStateSchema>>): boolean {
    try {
      store.change(changed)
      return true
    } catch (error) {
      logger.warn('What is remembered of the windows could not be written', error)
      return false
    }
  }
  const others = (list: readonly string[], id: string) => list.filter((one) => one !== id)

  return {
    placeOf: (name: string): RememberedPlace | undefined => {
      const { windows } = store.all()
      if (!Object.hasOwn(windows, name)) return undefined
      const { bounds, isMaximized = false } = windows[name]
      return { isMaximized, ...(bounds && { bounds: { left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height } }) }
    },
    setWindowState(name: string, { bounds: { left, top, width, height }, isMaximized }: Required<RememberedPlace>): void {
      change({ windows: { ...store.get('windows'), [name]: { bounds: { x: left, y: top, width, height }, isMaximized } } })
    },
    rememberedWindowIds: () => ({ open: store.get('openIds').slice(), closed: store.get('closedIds').slice() }),
    closedAt: (id: string): number | undefined => store.get('closedAt')[id],
    /** Records an open window as the front one, which comes last. It no longer counts as closed. */
    rememberWindowInFront(id: string): void {
      const { openIds, closedIds, closedAt } = store.all()
      change({ openIds: [...others(openIds, id), id], closedIds: others(closedIds, id), closedAt: withoutKeys(closedAt, [id]) })
    },
    /**
     * Records the order of the open windows, with the front one last. Windows that haven't been restored yet in this run come before them.
     */
    rememberFrontOrder(ids: string[]): void {
      change({ openIds: [...store.get('openIds').filter((id) => !ids.includes(id)), ...ids] })
    },
    /** Records that a window was closed. Returns the windows that can no longer be reopened, so that their state can be deleted. */
    rememberWindowClosed(id: string): string[] {
      const { openIds, closedIds, closedAt, windows } = store.all()
      const closed = [id, ...others(closedIds, id)]
      const gone = closed.slice(MAX_CLOSED_WINDOWS)
      const isNoted = change({
        closedAt: { ...withoutKeys(closedAt, gone), [id]: now() },
        closedIds: closed.slice(0, MAX_CLOSED_WINDOWS),
        openIds: others(openIds, id),
        windows: withoutKeys(windows, gone),
      })
      return isNoted ? gone : []
    },
    forgetWindow(id: string): void {
      const { openIds, closedIds, closedAt, windows } = store.all()
      change({
        closedAt: withoutKeys(closedAt, [id]),
        closedIds: others(closedIds, id),
        openIds: others(openIds, id),
        windows: withoutKeys(windows, [id]),
      })
    },
  }
}
