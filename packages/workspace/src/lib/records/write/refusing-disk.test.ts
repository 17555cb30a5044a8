/*
 * Makes a real disk refuse writes in the middle of a reply and checks that nothing is lost,
 * doubled or shown wrongly. Each test mounts a small disk, starts a reply on it, lets one of the
 * `REFUSALS` take effect, settles parts, and then calls the returned function to bring the disk
 * back. Meanwhile the unsaved parts are held in `keepIn`, a folder outside that disk, which has to
 * be empty again once the log has them. Mounting needs root, hence the tag on the tests.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, closeSync, existsSync, mkdirSync, openSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { open, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { killDisk } from '../../files/dead-disk.fixture.ts'
import { refusingDisks } from '../../files/refusing-disks.ts'
import { newDeviceId } from '../../ids/device-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import { chat, newFolder } from '../chat-records.fixture.ts'
import { WrittenElsewhere } from './open-chat.ts'
import { call, createComputer, messageOf, metadataOf, startedSession, textsOf, words } from './records.fixture.ts'

/** A workspace's folder on a small disk of its own, with a chat in which a reply has begun. */
async function begun() {
  const disk = newFolder()
  // A separate mount can be filled or made read-only without affecting other tests, and 3 MB are
  // filled quickly.
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=3m', 'none', disk])
  // `-l` detaches the disk even if a failed test has left files open on it.
  onTestFinished(() => void execFileSync('umount', ['-l', disk]))
  const folder = path.join(disk, 'Plans', '.tesselwick', 'chats')
  mkdirSync(folder, { recursive: true })
  // Outside the mounted disk, so that it stays writable while the disk refuses.
  const keepIn = newFolder()
  const here = createComputer({ folder, keepIn })
  const { records } = here
  const session = await startedSession(records)
  const reply = { id: StoreId.newMessageId(), role: 'assistant' as const, metadata: { createdAt: new Date(), sessionId: session } }
  await records.appendMessage(chat, reply)
  return { ...here, disk, keepIn, reply, session, workspace: path.join(disk, 'Plans') }
}
type Begun = Awaited<ReturnType<typeof begun>>

/**
 * Node doesn't export the `FileHandle` class, so its prototype is taken from a handle that was
 * opened for this. A spy on the prototype also affects handles that are already open, such as that
 * of a log.
 */
async function handles(): Promise<FileHandle> {
  const any = await open(import.meta.filename)
  await any.close()
  return Object.getPrototypeOf(any) as FileHandle
}

/** Names of synchronous calls to a dead disk. */
let hanging: string[] = []

/** Ways in which a disk refuses. Each returns how it ends. */
const REFUSALS: Record<string, (of: Begun) => Promise<() => void> | (() => void)> = {
  full({ disk }) {
    const film = path.join(disk, 'film')
    expect(() => {
      // At 4096 bytes a round, this ends after at most 768 rounds. The expected code makes sure
      // that it ended for lack of space.
      for (;;) appendFileSync(film, Buffer.alloc(4096, 1))
    }).toThrow('ENOSPC')
    return () => rmSync(film)
  },
  async 'read-only'({ disk }) {
    // Linux refuses to make a mount read-only while a file on it is open for writing. The command
    // then throws, which makes `waitFor` try again.
    const remount = (how: string) => execFileSync('mount', ['-o', `remount,${how}`, disk], { stdio: 'ignore' })
    // Not before the log is closed.
    await vi.waitFor(() => remount('ro'), { timeout: 5000, interval: 100 })
    return () => remount('rw')
  },
  away({ workspace }) {
    // Handles that are already open follow the renamed folder, so writes through them would still
    // succeed. Only a look at the path shows that the folder is gone.
    renameSync(workspace, `${workspace} 2`)
    return () => renameSync(`${workspace} 2`, workspace)
  },
  async failing() {
    const failing = vi.spyOn(await handles(), 'write').mockRejectedValue(Object.assign(new Error('EIO: i/o error'), { code: 'EIO' }))
    return () => failing.mockRestore()
  },
  async silent() {
    const there = Promise.withResolvers<void>()
    const prototype = await handles()
    // Must be fetched before the spy is installed, or the late write would call the spy again.
    const write = Reflect.get(prototype, 'write') as (...given: unknown[]) => never
    const waiting = vi.spyOn(prototype, 'write').mockImplementation(async function late(this: FileHandle, ...given: unknown[]) {
      await there.promise
      return write.apply(this, given)
    } as never)
    // New writes go straight to the disk again, and those held back are carried out now, late but
    // not lost.
    return () => {
      waiting.mockRestore()
      there.resolve()
    }
  },
  dead({ workspace }) {
    const dead = killDisk(workspace)
    // Kept outside the function because the caller only gets the way back. The test checks at its
    // end that this list is empty.
    hanging = dead.hanging
    return dead.back
  },
}

test.each(['full', 'read-only', 'away', 'failing', 'silent', 'dead'])(
  'if the disk is %s for a while, a running turn waits, the reply stays on the screen, and it is saved once',
  { tags: 'as-root', timeout: 20_000 },
  async (how) => {
    const of = await begun()
    const { keepIn, records, reply, session } = of
    // The turn stays open until the test ends, and its signal is never aborted, so only the disk's
    // return can end the wait.
    onTestFinished(records.beginTurn(chat, session, new AbortController().signal))
    const back = await REFUSALS[how](of)
    // Longer than two of the 4096-byte blocks that fill the disk, so it can't slip into the unused
    // rest of the log's last block.
    const text = words(metadataOf(session, reply.id), 'a'.repeat(10_000))
    const asked = call(metadataOf(session, reply.id))
    const isSaved = vi.fn<() => void>()
    const saved = Promise.all([records.live(chat, session).settle(text), records.live(chat, session).settle(asked)]).then(isSaved)
    await vi.waitFor(() => expect(readdirSync(keepIn)).toHaveLength(1), { timeout: 5000 })
    // Readers see both parts although neither promise has resolved.
    expect([await textsOf(records, session), isSaved.mock.calls]).toEqual([[[text.text, 'tool-bash']], []])
    back()
    await saved
    // Has a device of its own and no `keepIn`, so it shows what really reached the disk.
    const next = createComputer({ folder: of.folder }).records
    expect(await textsOf(next, session)).toEqual([[text.text, 'tool-bash']])
    await vi.waitFor(() => expect(readdirSync(keepIn)).toEqual([]), { timeout: 5000 })
    await Promise.all([next.dispose(), records.dispose()])
    expect([of.errors, hanging]).toEqual([[], []])
  },
)

test('a disk that gives no answer is named, although no write has failed', { tags: 'as-root', timeout: 40_000 }, async () => {
  const of = await begun()
  const { records, reply, session } = of
  const back = await REFUSALS.silent(of)
  // Whoever opens this to write waits for a reader.
  const trial = path.join(of.workspace, '.tesselwick', '.~trial')
  // Has to exist before the write starts, so that a trial of the disk hangs as well.
  execFileSync('mkfifo', [trial])
  const saved = records.live(chat, session).settle(words(metadataOf(session, reply.id), 'Late'))
  await vi.waitFor(() => expect(refusingDisks.get()).toMatchObject([{ why: 'silent' }]), { timeout: 20_000 })
  back()
  // Opening a pipe with `r+` doesn't block on Linux, and it gives a waiting writer its reader. It
  // must come before the removal, after which the pipe can't be reached by name. It stays open
  // until the end, because writing to a pipe without a reader fails.
  const reader = openSync(trial, 'r+')
  onTestFinished(() => closeSync(reader))
  rmSync(trial)
  await saved
  await vi.waitFor(() => expect(refusingDisks.get()).toEqual([]), { timeout: 5000 })
  await records.dispose()
})

test(
  'a turn that is stopped no longer waits, and what its disk refused is saved later all the same',
  { tags: 'as-root', timeout: 20_000 },
  async () => {
    const of = await begun()
    const { records, reply, session } = of
    const stop = new AbortController()
    onTestFinished(records.beginTurn(chat, session, stop.signal))
    const back = await REFUSALS.away(of)
    const settled = records.live(chat, session).settle(words(metadataOf(session, reply.id), 'Kept'))
    setTimeout(() => stop.abort(), 100)
    // Resolves while the folder is still away, because the abort ends the wait, not the disk.
    await settled
    await records.appendMessage(chat, { ...reply, metadata: { ...reply.metadata, finishedAt: new Date(), finishReason: 'aborted' } })
    back()
    // Each attempt opens new records without `keepIn`, so `Kept` can only come from the disk.
    await vi.waitFor(async () => expect(await textsOf(createComputer({ folder: of.folder }).records, session)).toEqual([['Kept']]), 5000)
    await records.dispose()
  },
)

test(
  'after a crash or the end of the app, what the disk refused and the passage that was being written come back as cut off',
  { tags: 'as-root', timeout: 20_000 },
  async () => {
    const of = await begun()
    const { keepIn, records, reply, session } = of
    onTestFinished(records.beginTurn(chat, session, new AbortController().signal))
    const back = await REFUSALS.away(of)
    const live = records.live(chat, session)
    // These may reject when the records are disposed, and an unhandled rejection would fail the
    // run.
    live.settle(words(metadataOf(session, reply.id), 'Refused')).catch(() => {})
    live.settle(call(metadataOf(session, reply.id))).catch(() => {})
    live.setPart(words(metadataOf(session, reply.id), 'Being wri', 'streaming'))
    // This message is never appended, so its passage has nowhere to go and must not come back.
    const gone = messageOf(session, [], 'assistant')
    live.setPart(words(metadataOf(session, gone.id), 'Of a message that is gone', 'streaming'))
    // The disk is still away here, so the parts can't reach the log before the records end.
    await records.dispose()
    back()
    // `open` uses the same device, folder and `keepIn` again, as a restarted app would.
    const next = of.open()
    await vi.waitFor(async () => {
      expect(await textsOf(next, session)).toEqual([['Refused', 'tool-bash', 'Being wri']])
      const [{ metadata, parts }] = (await next.read(chat)).chat.sessions[0].messages
      expect([metadata.finishReason, parts[1]]).toEqual([
        'aborted',
        expect.objectContaining({ errorText: expect.stringContaining('never ran') }),
      ])
    })
    await vi.waitFor(() => expect(readdirSync(keepIn)).toEqual([]), { timeout: 5000 })
    await next.dispose()
    expect(await textsOf(of.open(), session)).toEqual([['Refused', 'tool-bash', 'Being wri']])
  },
)

test(
  'a turn ends if another computer wrote in the chat while the disk was away, and a chat that was deleted isn’t made again',
  { tags: 'as-root', timeout: 20_000 },
  async () => {
    const of = await begun()
    const { dir, records, reply, session, workspace } = of
    onTestFinished(records.beginTurn(chat, session, new AbortController().signal))
    const back = await REFUSALS.away(of)
    const saved = records.live(chat, session).settle(words(metadataOf(session, reply.id), 'Kept'))
    // Reaches the same folder under its temporary name, as another computer that still has access
    // to it.
    const there = createComputer({ device: newDeviceId(), folder: path.join(`${workspace} 2`, '.tesselwick', 'chats') }).records
    await there.appendMessageWithParts(chat, messageOf(session, ['Hello from there']))
    await there.dispose()
    back()
    // The turn fails, yet its part isn't dropped: the next check finds `Kept` beside the other
    // computer's message.
    await expect(saved).rejects.toThrow(WrittenElsewhere)
    await vi.waitFor(async () =>
      expect(await textsOf(createComputer({ folder: of.folder }).records, session)).toEqual([['Kept'], ['Hello from there']]),
    )

    const backAgain = await REFUSALS.away(of)
    const lost = records.live(chat, session).settle(words(metadataOf(session, reply.id), 'Too late'))
    // `dir` holds the usual path, so the chat has to be deleted under the temporary name.
    rmSync(dir.replace(workspace, `${workspace} 2`), { recursive: true })
    writeFileSync(path.join(`${workspace} 2`, 'note'), '')
    backAgain()
    await expect(lost).rejects.toThrow('deleted')
    // A write that creates missing folders would bring the deleted chat back.
    expect(existsSync(dir)).toBe(false)
  },
)
