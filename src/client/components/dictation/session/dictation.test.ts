/*
 * Drives the dictation session without a browser: `speak` builds one on fake services, and almost
 * everything these are asked to do goes as a short line into the one list `did`. Tests compare
 * that list, so they check the order of effects as well as their presence. Stream events go in
 * through `say`, microphone chunks through `capture.onChunk`, and the outcome is read from `did`
 * and from `dictation.view()`. A new effect or another order in the session therefore shows up as
 * a changed list.
 */
import { expect, test, vi } from 'vitest'
import type { DictationEvent } from '../../../../../main/platform/dictation/live-dictation.ts'
import type { MicrophoneAccess } from '../../../../../main/platform/dictation/microphone.ts'
import type { Transcript } from '../../../../../main/platform/dictation/transcribe.ts'
import { landingWords } from '../landing-words.ts'
import { createDictation, type DictationStart } from './dictation.ts'
import { microphoneErrorOf } from './microphone.ts'

const TEXT = { ok: true, text: 'All of it' } as const
/**
 * Without a reason the key is left out altogether.
 */
const ended = (reason?: string): DictationEvent => ({ type: 'end', complete: true, ...(reason && { reason }) })
const final = (text: string): DictationEvent => ({ type: 'text', final: true, text })

/**
 * `access` holds first the answer to the status check, then the answer to the request. `answers`
 * are used up in turn, one for each transcription. `length` is the recording's duration in
 * milliseconds.
 */
type Given = { access?: MicrophoneAccess[]; answers?: Transcript[]; length?: number; open?: () => Promise<void> }

/** A person who dictates into a field, with a service that the test controls. */
function speak({ access = ['granted'], answers = [TEXT], length = 2000, open = async () => {} }: Given = {}) {
  const did: string[] = []
  const note = (name: string) => () => void did.push(name)
  const events: (DictationEvent | undefined)[] = []
  let wake = () => {}
  let retry: (() => void) | undefined
  const capture = {
    cancel: note('thrown away'),
    // A fixed duration, so no test has to wait: 2000 counts as a real recording, 100 as too short.
    elapsedMs: () => length,
    onChunk: (_chunk: Blob) => {},
    onEnded() {},
    stop: async () => new Blob(['whole']),
    stream: {} as MediaStream,
  }
  const dictation = createDictation({
    access: { status: async () => access[0], request: async () => access[1] },
    cue: (cue) => did.push(`cue ${cue}`),
    // The one device there is. A start that asks for the id "old" with the label "Desk" gets
    // "new", so the label is enough to find it, while "Gone" matches nothing.
    devices: async () => [{ deviceId: 'new', kind: 'audioinput', label: 'Desk' }],
    hold: () => note('released'),
    live: {
      feed: async (_id, audio) => void did.push(`fed ${await audio.text()}`),
      finish: async () => void did.push('finish'),
      async listen() {
        // Yields queued events and sleeps when there are none, until `say` calls `wake`. An
        // undefined entry closes the stream itself, which differs from an `end` event that the
        // service sends.
        return (async function* () {
          for (;;) {
            while (!events.length) await new Promise<void>((resolve) => (wake = resolve))
            const event = events.shift()
            if (!event) return
            yield event
          }
        })()
      },
    },
    notices: {
      dismiss() {},
      missing: ({ label }) => did.push(`without ${label}`),
      // Keeps the retry of the latest notice, so a notice without one clears it.
      show(problem, again) {
        did.push(`told ${problem}`)
        retry = again
      },
    },
    // Waits before it writes to the list, so a microphone that fails to open leaves no "from"
    // line.
    async open(deviceId = 'default') {
      await open()
      did.push(`from ${deviceId}`)
      return capture
    },
    // Once the given answers are used up, every further transcription succeeds.
    transcribe: async () => answers.shift() ?? TEXT,
  })
  const isIn = (kind: string) => vi.waitFor(() => expect(dictation.view().phase.kind).toBe(kind))
  return {
    capture,
    dictation,
    did,
    isIn,
    landed: () => did.filter((each) => each.startsWith('landed ')),
    retry: () => retry?.(),
    say: async (...said: (DictationEvent | undefined)[]) => {
      events.push(...said)
      wake()
      await vi.waitFor(() => expect(events).toEqual([]))
      // An empty queue means only that the last event was taken. One more turn of the event loop
      // lets the session act on it.
      await new Promise((resolve) => setImmediate(resolve))
    },
    begin: async (options: Partial<DictationStart> = {}) => {
      // `push` returns the new length, which is at least 1, so `deliver` always answers true.
      await dictation.start({ deliver: (words) => did.push(`landed ${words}`) > 0, ...options })
    },
  }
}

test('live text is inserted at Stop, including what was recorded before the stream had opened', async () => {
  const { begin, capture, dictation, did, isIn, say } = speak()
  await begin({ microphone: { deviceId: 'old', label: 'Desk' } })
  capture.onChunk(new Blob(['1']))
  await say({ type: 'open', id: 'one' })
  capture.onChunk(new Blob(['2']))
  await say(final('Hello'), { type: 'text', final: false, text: 'the' })
  expect(landingWords(dictation.view())).toEqual({ settled: 'Hello', interim: 'the' })
  // Not awaited, since the test itself has to supply the last words after `finish` was called.
  void dictation.stop(() => did.push('sent'))
  await vi.waitFor(() => expect(did).toContain('finish'))
  await say(final('there'), ended(), undefined)
  await isIn('idle')
  await vi.waitFor(() => expect(did).toContain('released'))
  // Both chunks are fed in order although the first came before `open`. The interim "the" gives
  // way to the final "there", and the words land before the callback runs.
  expect(did).toEqual(['from new', 'cue start', 'fed 1', 'fed 2', 'cue stop', 'finish', 'landed Hello there', 'sent', 'released'])
})

// Each case breaks the stream in another way before the stop. The whole recording is then
// transcribed, and its text lands in place of the live "Hello", not after it.
test.each<[string, (DictationEvent | undefined)[], string]>([
  ['lost', [{ type: 'open', id: 'one' }, final('Hello'), { type: 'lost' }, undefined], 'The rest will appear when you stop'],
  ['unavailable', [{ type: 'unavailable', failure: { kind: 'connection' } }, undefined], 'Your words will appear when you stop'],
  ['ended too early', [{ type: 'open', id: 'one' }, final('Hello'), ended('idle'), undefined], 'The rest will appear when you stop'],
])('a live stream that is %s loses no text', async (_, events, line) => {
  const { begin, dictation, landed, say } = speak()
  await begin()
  await say(...events)
  expect(landingWords(dictation.view()).interim).toBe(line)
  await dictation.stop()
  expect(landed()).toEqual(['landed All of it'])
})

// Nobody calls `stop` here. The live text counts as complete, so "Hello" lands and not the "All of
// it" of a whole transcription.
test('the service’s limit ends the recording, and its text is inserted', async () => {
  const { begin, did, isIn, say } = speak()
  await begin()
  await say({ type: 'open', id: 'one' }, final('Hello'), ended('limit'), undefined)
  await isIn('idle')
  expect(did.slice(-3)).toEqual(['landed Hello', 'told limit', 'released'])
})

test('a failed recording can be sent again, until the next one', async () => {
  const failed = { ok: false, failure: { kind: 'connection' } } as const
  // The first stop and the first retry fail, the second retry succeeds, and the second recording
  // fails again.
  const { begin, dictation, did, landed, retry } = speak({ answers: [failed, failed, TEXT, failed] })
  await begin()
  await dictation.stop(() => did.push('sent'))
  expect(did.at(-2)).toBe('told connection')
  retry()
  await vi.waitFor(() => expect(did.filter((each) => each === 'told connection')).toHaveLength(2))
  retry()
  await vi.waitFor(() => expect(did).toContain('sent'))
  await begin()
  await dictation.stop()
  await begin()
  // Belongs to the second recording, and the third has already begun, so it must do nothing,
  // neither now nor after the cancel.
  retry()
  dictation.cancel()
  retry()
  expect(dictation.view().phase.kind).toBe('idle')
  expect(landed()).toHaveLength(1)
})

test.each<[string, Given, string[]]>([
  ['refused', { access: ['denied'] }, ['told microphone-refused']],
  ['refused when asked', { access: ['not-determined', 'denied'] }, ['told microphone-refused']],
  ['allowed from the next start', { access: ['reopen'] }, ['told microphone-reopen']],
  [
    'in use',
    { open: () => Promise.reject(microphoneErrorOf(new DOMException('', 'NotReadableError'))) },
    ['without Gone', 'told microphone-busy'],
  ],
  ['open for a moment alone', { length: 100 }, ['without Gone', 'from default', 'cue start', 'cue stop', 'told too-short', 'released']],
])('a microphone that is %s shows a notice and gives no text', async (_, given, expected) => {
  const { begin, dictation, did, say } = speak(given)
  await begin({ microphone: { deviceId: 'gone', label: 'Gone' } })
  // Only the last case gets as far as a stream. In the others nobody would take the events, and
  // `say` would wait for an empty queue until it timed out.
  if (given.length) await say({ type: 'open', id: 'one' }, final('Hello'))
  await dictation.stop()
  expect(did).toEqual(expected)
  expect(dictation.view()).toEqual({ phase: { kind: 'idle' } })
})

test('a recording canceled while the microphone opens leaves it closed', async () => {
  const opening = Promise.withResolvers<void>()
  const { begin, dictation, did, isIn } = speak({ open: () => opening.promise })
  // Awaiting this here would hang, because the microphone opens only when `opening` is resolved
  // below.
  const begun = begin({ isSilent: true })
  await isIn('starting')
  dictation.cancel()
  opening.resolve()
  await begun
  expect(did).toEqual(['from default', 'thrown away'])
  expect(dictation.view().phase.kind).toBe('idle')
})

test('if the person turns out to be signed out, they are told, and the recording ends', async () => {
  const { begin, dictation, did, say } = speak()
  await begin({ isSilent: true })
  // Unlike a failed connection, which lets the recording go on, this ends it without a stop.
  await say({ type: 'unavailable', failure: { kind: 'signed-out' } })
  expect(did).toEqual(['from default', 'thrown away', 'released', 'told signed-out'])
  expect(dictation.view().phase.kind).toBe('idle')
})
