import { expect, onTestFinished, test, vi } from 'vitest'
import { createFileSession } from './file-session.ts'

vi.mock('../../base/window-logger.ts', () => ({ logger: { error: () => {} } }))

/** Saves each text, the last one a second ago and all others long before. Returns those that a program which writes now may have missed. */
async function missedAfter(...texts: string[]): Promise<string[]> {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  let [onDisk, shown] = [texts[0], texts[0]]
  let missed: string[] = []
  const session = createFileSession<{ before: string }>(
    {
      version: () => onDisk,
      whole: () => shown,
      isCut: () => false,
      isUnsaved: () => shown !== onDisk,
      unsavedEdits: () => undefined,
      nextSave: () => ({
        content: shown,
        written(version) {
          const before = onDisk
          onDisk = version
          return { before }
        },
      }),
      takeIn({ version }, unread) {
        onDisk = version
        missed = unread.map(({ before }) => before)
      },
    },
    {
      files: {
        read: () => Promise.reject(new Error('Not asked')),
        readNewer: async () => ({ content: 'One\nTheirs', saveable: true, version: 'theirs' }),
        write: async ({ content }) => ({ ok: true, version: content as string }),
        isMissing: async () => false,
        isBeingWritten: async () => false,
      },
      hostPath: `/notes ${texts.join()}.txt`,
      onStatus: () => {},
      onUnsaveable: () => {},
    },
  )
  for (const text of texts.slice(1)) {
    vi.advanceTimersByTime(10_000)
    shown = text
    session.edited()
    await session.flush()
  }
  vi.advanceTimersByTime(1000)
  await session.pull()
  await session.destroy()
  return missed
}

test.each([
  ['a sentence', 'One\nThe tide', 'One\nThe tide\nWe wait'],
  ['words that are there already', 'One\nThe tide', 'One One\nThe tide'],
  ['a letter outside ASCII', 'One\nThe tide', 'One\nThe tide\n我'],
  ['a mark', 'One\nThe tide', 'One\nThe tide!'],
  ['a deletion', 'One\nThe tide', 'The tide'],
])('a program that may have missed %s may also have missed what was typed long before', async (_, earlier, last) => {
  expect(await missedAfter('One', earlier, last)).toEqual(['One', earlier])
})

test('blank lines don’t tell that a program has missed more', async () => {
  expect(await missedAfter('One', 'One\nThe tide', 'One\nThe tide\n\n')).toEqual(['One\nThe tide'])
})
