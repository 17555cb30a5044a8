import { setTimeout as sleep } from 'node:timers/promises'
import type { ChatId } from '../../ids/folder-name.ts'
import { READ_AT_ONCE } from './reading-state.ts'
import { woken } from './streams.ts'

/**
 * The shortest time from one reading to the next. Each one costs every window a new list, however many rows it changes, and an agent or its
 * Undo can archive hundreds of chats in a few seconds.
 */
const GATHERED_MS = 200

/** Delays reading chats again, so that a chat that keeps changing is read only a few times a second. */
export function heldReads(signal: AbortSignal) {
  const timers = new Map<ChatId, NodeJS.Timeout>()
  const due = new Set<ChatId>()
  let isStopped = false
  let wake = () => {}
  const stop = () => {
    isStopped = true
    for (const timer of timers.values()) clearTimeout(timer)
    timers.clear()
    wake()
  }
  if (signal.aborted) stop()
  else signal.addEventListener('abort', stop, { once: true })
  return {
    /** Makes a chat due after `wait` milliseconds, unless it is already waiting. */
    hold(id: ChatId, wait: number) {
      if (isStopped || timers.has(id) || due.has(id)) return
      const timer = setTimeout(() => {
        timers.delete(id)
        due.add(id)
        wake()
      }, wait)
      timers.set(id, timer.unref())
    },
    /** Call this when a chat has been read, so that it is no longer due. */
    drop(id: ChatId) {
      clearTimeout(timers.get(id))
      timers.delete(id)
      due.delete(id)
    },
    /** Yields the chats that have become due, the earliest first. */
    async *due(): AsyncGenerator<ChatId[], void, void> {
      while (!isStopped) {
        if (due.size) {
          const taken = Array.from(due).slice(0, READ_AT_ONCE)
          for (const id of taken) due.delete(id)
          yield taken
          await sleep(GATHERED_MS, undefined, { ref: false, signal }).catch(() => {}) // It has been stopped.
        } else await woken((resolve) => (wake = resolve))
      }
    },
    stop,
  }
}
