import { useEffect, useEffectEvent } from 'react'
import type { ChordId } from '../../../../shared/window-chords.ts'
import type { EditedPages } from '../../../../shared/tab-carry.ts'
import type { AlertAnswer, WindowCommand } from '../../../../shared/window-commands.ts'
import { captureException } from '../capture.ts'
import { rpcClient } from './client.ts'
import { followStream } from './follow-stream.ts'

type Answer = boolean | string | AlertAnswer | EditedPages | null
type OwnCommand = Exclude<WindowCommand, { type: 'chord' }>
type Handler = (command: never) => Answer | void | Promise<Answer | void>

type WindowCommands = {
  /** Registers a handler, and returns a function that removes it. The latest handler gets the command. */
  on<Type extends OwnCommand['type']>(
    type: Type,
    handler: (command: Extract<OwnCommand, { type: Type }>) => Answer | void | Promise<Answer | void>,
  ): () => void
  onChord(chord: ChordId, handler: () => void): () => void
  take: (command: WindowCommand) => void
}

/** Passes requests from the main process to the handler in this window. */
export function createWindowCommands(answer: (requestId: string, answer: Answer) => void): WindowCommands {
  const handlers = new Map<string, Handler[]>()
  /** Requests to open something may arrive before the component that handles them is mounted. */
  let waiting: Extract<WindowCommand, { type: 'asks' }>[] = []

  function add(key: string, handler: Handler) {
    handlers.set(key, [...(handlers.get(key) ?? []), handler])
    return () =>
      void handlers.set(
        key,
        (handlers.get(key) ?? []).filter((one) => one !== handler),
      )
  }
  async function run(command: WindowCommand) {
    const handler = handlers.get(command.type === 'chord' ? `chord ${command.chord}` : command.type)?.at(-1)
    if (!handler && command.type === 'asks') waiting.push(command)
    const given = await Promise.try(() => handler?.(command as never)).catch((error: unknown) => captureException(error))
    if ('requestId' in command) answer(command.requestId, given ?? (command.type === 'showTab' ? false : null))
  }

  return {
    on(type, handler) {
      const stop = add(type, handler)
      if (type === 'asks') {
        const late = waiting
        waiting = []
        for (const command of late) void run(command)
      }
      return stop
    },
    onChord: (chord, handler) => add(`chord ${chord}`, handler),
    take: (command) => void run(command),
  }
}

export const windowCommands = createWindowCommands((requestId, given) => {
  // An error can be ignored: the main process stops waiting when the window's connection ends.
  rpcClient.window.answerCommand.call({ requestId, answer: given }).catch(() => undefined)
})

/** Listens to the main process as long as the page exists. The window counts as ready while it does. */
export function useCommandStream(): void {
  useEffect(() => {
    const gone = new AbortController()
    void followStream({
      subscribe: (signal) => rpcClient.window.events.command.call(undefined, { signal }),
      take: windowCommands.take,
      signal: gone.signal,
    })
    return () => gone.abort()
  }, [])
}

/** Handles one kind of command while the caller is mounted. */
export function useWindowCommand<Type extends OwnCommand['type']>(
  type: Type,
  handler: Parameters<typeof windowCommands.on<Type>>[1],
): void {
  const latest = useEffectEvent(handler)
  useEffect(() => windowCommands.on(type, (command) => latest(command)), [type])
}

/**
 * Handles a shortcut of the window while the caller is mounted. If several tabs have the same component, pass `isUp` so that only the
 * selected one responds.
 */
export function useChord(chord: ChordId, handler: () => void, isUp = true): void {
  const latest = useEffectEvent(handler)
  useEffect(() => (isUp ? windowCommands.onChord(chord, () => latest()) : undefined), [chord, isUp])
}
