import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { WindowCommand } from '../../../src/shared/window-commands.ts'
import { captureServerException } from '../../base/capture-exception.ts'

type Asking = Extract<WindowCommand, { requestId: string }>
type AskingWithoutId = Asking extends infer One ? (One extends Asking ? Omit<One, 'requestId'> : never) : never

export type WindowPages = ReturnType<typeof createWindowPages>

/** Tracks the pages of windows that are ready for commands from the main process. */
export function createWindowPages({ onGone }: { onGone: (windowId: string) => void }) {
  const commands = createPublisher<Record<string, WindowCommand>>((error) => captureServerException(error, { area: 'windows' }))
  /** How many readers each window's page has. After a reload, the new page may start before the old one's end is noticed. */
  const reading = new Map<string, number>()
  const awaited = new Map<string, { windowId: string; resolve: (answer: unknown) => void }>()
  const asked = { showTab: 0, showMenu: 0, showAlert: 0, takeTab: 0, tellEdits: 0, chord: 0 }
  const names = {
    showTab: 'show-tab',
    showMenu: 'show-menu',
    showAlert: 'show-alert',
    takeTab: 'take-tab',
    tellEdits: 'tell-edits',
    chord: 'chord',
  }

  const isListening = (window: Pick<AppWindow, 'id'>) => reading.has(window.id)
  function send(window: Pick<AppWindow, 'id'>, command: WindowCommand): boolean {
    if (isListening(window)) commands.publish(window.id, command)
    return isListening(window)
  }

  return {
    isListening,
    /** Returns whether any page received the command. */
    send,
    /** The commands that a page reads throughout its life. `first` is called once the page is listening. */
    async *commandsFor(windowId: string, first: () => WindowCommand[], signal: AbortSignal): AsyncGenerator<WindowCommand, void, void> {
      const following = commands.subscribe(windowId, signal)
      reading.set(windowId, (reading.get(windowId) ?? 0) + 1)
      try {
        yield* first()
        yield* following
      } finally {
        await following.return()
        const left = (reading.get(windowId) ?? 1) - 1
        if (left) reading.set(windowId, left)
        else {
          reading.delete(windowId)
          for (const one of awaited.values()) if (one.windowId === windowId) one.resolve(undefined)
          onGone(windowId)
        }
      }
    },
    /** Returns the page's answer. Returns nothing if the page is gone, isn't listening, or takes longer than `waitMs`. */
    async ask(window: Pick<AppWindow, 'id'>, command: AskingWithoutId, waitMs?: number): Promise<unknown> {
      const requestId = `${names[command.type]}-${++asked[command.type]}`
      const { promise, resolve } = Promise.withResolvers<unknown>()
      awaited.set(requestId, { windowId: window.id, resolve })
      const timer = waitMs === undefined ? undefined : setTimeout(() => resolve(undefined), waitMs)
      try {
        if (!send(window, { ...command, requestId } as Asking)) return undefined
        return await promise
      } finally {
        clearTimeout(timer)
        awaited.delete(requestId)
      }
    },
    /** Ignores answers that are late or come from another window. */
    answer(windowId: string, requestId: string, answer: unknown): void {
      const ask = awaited.get(requestId)
      if (ask?.windowId === windowId) ask.resolve(answer)
    },
  }
}
