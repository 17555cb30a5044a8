/*
 * Mounts a 2 MB tmpfs as the chat's folder, fills it until appends fail with ENOSPC, and follows
 * one reply through that. While the disk is full, the refused part must still be readable as live.
 * Once the filler file is gone, it has to move into the saved messages, which a second set of
 * records from `here.open()` confirms.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { StoreId } from '../../ids/store-id.ts'
import { chat, newFolder } from '../chat-records.fixture.ts'
import { createComputer, metadataOf, startedSession, textsOf, words } from './records.fixture.ts'

test(
  'what was written of a reply when the disk became full stays in the chat, and is saved once there is room',
  { tags: 'as-root' },
  async () => {
    const folder = newFolder()
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=2m', 'none', folder])
    onTestFinished(() => void execFileSync('umount', ['-l', folder]))
    const here = createComputer({ folder })
    const { records } = here
    const session = await startedSession(records)
    const metadata = { createdAt: new Date(), sessionId: session }
    const reply = { id: StoreId.newMessageId(), role: 'assistant' as const, metadata }
    await records.appendMessage(chat, reply)
    const text = words(metadataOf(session, reply.id), 'a'.repeat(10_000), 'streaming')
    const turn = records.live(chat, session)
    turn.setPart(text)
    const film = path.join(folder, 'film')
    expect(() => {
      // Only a failed append ends the loop. Too little room is then left for the 10,000 characters
      // of the reply.
      for (;;) appendFileSync(film, Buffer.alloc(4096, 1))
    }).toThrow('ENOSPC')

    await expect(turn.settle({ ...text, state: 'done' })).rejects.toThrow('ENOSPC')
    await expect(turn.clear()).rejects.toThrow('ENOSPC')
    turn.setMessage({ ...reply, metadata: { ...metadata, finishedAt: new Date(), finishReason: 'error' } })
    const { live } = await records.read(chat)
    expect(live.get(session)?.parts.size).toBe(1)

    rmSync(film)
    // `OpenChat` pauses longer after each refusal, so the retry may come seconds after the room is
    // back.
    await vi.waitFor(async () => expect((await records.read(chat)).live.size).toBe(0), { timeout: 10_000 })
    const next = here.open()
    expect(await textsOf(next, session)).toEqual([[text.text]])
    const [saved] = (await next.read(chat)).chat.sessions[0].messages
    expect(saved.metadata.finishReason).toBe('error')
    // Dispose first, so that errors reported while closing are counted too.
    await Promise.all([next.dispose(), records.dispose()])
    expect(here.errors).toEqual([])
  },
)
