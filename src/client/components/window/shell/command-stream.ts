import { useEffect, useEffectEvent } from 'react'
import type { ChordId } from '../../../../shared/window-chords.ts'
import type { EditedPages } from '../../../../shared/tab-carry.ts'
import type { AlertAnswer, WindowCommand } from '../../../../shared/window-commands.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { followStream } from '../../../rpc/follow-stream.ts'

type Answer = boolean | string | AlertAnswer | EditedPages | null
type OwnCommand = Exclude<WindowCommand, { type: 'chord' }>
type Handler = (command: never) => Answer | void | Promise<Answer | void>

type WindowCommands = {
  /** Answers how to stop. The handler that came last has the command. */
  on<Type extends OwnCommand['type']>(
    type: Type,
    handler: (command: Extract<OwnCommand, { type: Type }>) => Answer | void | Promise<Answer | void>,
  ): () => void
  onChord(chord: ChordId, handler: () => void): () => void
  take: (command: WindowCommand) => void
}

/** Brings what the main process asks of this window to whoever answers it. */
export function createWindowCommands(answer: (requestId: string, answer: Answer) => void): WindowCommands {
  const handlers = new Map<string, Handler[]>()
  /** Things to put up come before the screens that put them up. */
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

/** This window's. */
export const windowCommands = createWindowCommands((requestId, given) => {
  // The main process stops waiting when the window's connection ends.
  rpcClient.window.answerCommand.call({ requestId, answer: given }).catch(() => undefined)
})

/** Hears the main process for as long as the page lives: the window counts as up while it does. */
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

/** Answers one kind of command while the caller is drawn. */
export function useWindowCommand<Type extends OwnCommand['type']>(
  type: Type,
  handler: Parameters<typeof windowCommands.on<Type>>[1],
): void {
  const latest = useEffectEvent(handler)
  useEffect(() => windowCommands.on(type, (command) => latest(command)), [type])
}

/** Answers a chord of the window while the caller is drawn. One that is drawn in several tabs answers in that which is up. */
export function useChord(chord: ChordId, handler: () => void, isUp = true): void {
  const latest = useEffectEvent(handler)
  useEffect(() => (isUp ? windowCommands.onChord(chord, () => latest()) : undefined), [chord, isUp])
}
