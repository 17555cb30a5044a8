/*
 * Tests the dictation state machine without a browser, microphone or network. `speak` builds a
 * dictation on fake services that write each effect into one log, `did`, so a test can check both
 * what happened and in which order. Live events go through a queue that `say` fills and the fake
 * stream empties, while transcripts come from a list of prepared answers. The tests cover the live
 * path, the fallback to the whole recording, recordings kept after a failure, and the ways in
 * which a start can fail or be canceled.
 */
import { expect, test, vi } from 'vitest'
import type { DictationEvent } from '../../../../../../main/platform/dictation/live-dictation.ts'
import type { MicrophoneAccess } from '../../../../../../main/platform/dictation/microphone.ts'
import type { Transcript } from '../../../../../../main/platform/dictation/transcribe.ts'
import { landingWords } from '../landing-words.ts'
import { createDictation, type DictationStart } from './dictation.ts'
import { microphoneErrorOf } from './microphone.ts'

/**
 * The transcript of the whole recording, also used once the prepared `answers` have run out. It
 * differs from the live words, so a test can tell which path the text took.
 */
const TEXT = { ok: true, text: 'All of it' } as const
const ended = (reason?: string): DictationEvent => ({ type: 'end', complete: true, ...(reason && { reason }) })
const final = (text: string): DictationEvent => ({ type: 'text', final: true, text })

/**
 * The first entry of `access` is the status, and the second is the answer once the person has been
 * asked. `length` is the duration that the recorder reports, in milliseconds.
 */
type Given = { access?: MicrophoneAccess[]; answers?: Transcript[]; length?: number; open?: () => Promise<void> }

/** A person who dictates into a field, with a service that the test controls. */
function speak({ access = ['granted'], answers = [TEXT], length = 2000, open = async () => {} }: Given = {}) {
  const did: string[] = []
  const note = (name: string) => () => void did.push(name)
  const events: (DictationEvent | undefined)[] = []
  let wake = () => {}
  const kept: { discard: () => void; retry: () => void }[] = []
  let text = ''
  const capture = {
    cancel: note('thrown away'),
    elapsedMs: () => length,
    onChunk: (_chunk: Blob) => {},
    onEnded() {},
    stop: async () => new Blob(['whole']),
    stream: {} as MediaStream,
  }
  const dictation = createDictation({
    access: { status: async () => access[0], request: async () => access[1] },
    cue: (cue) => did.push(`cue ${cue}`),
    devices: async () => [{ deviceId: 'new', kind: 'audioinput', label: 'Desk' }],
    hold: () => note('released'),
    live: {
      feed: async (_id, audio) => void did.push(`fed ${await audio.text()}`),
      finish: async () => void did.push('finish'),
      async listen() {
        return (async function* () {
          for (;;) {
            // Sleeps until `say` calls `wake`. The queue is checked again afterwards, so no event
            // is handled before it exists.
            while (!events.length) await new Promise<void>((resolve) => (wake = resolve))
            const event = events.shift()
            // An `undefined` in the queue closes the stream, as opposed to an event that reports
            // an end.
            if (!event) return
            yield event
          }
        })()
      },
    },
    notices: {
      dismiss() {},
      keep(problem, choices) {
        did.push(`kept after ${problem}`)
        kept.push(choices)
        // Closing takes out exactly this entry, so `kept` lists the notices that are still open.
        return () => void kept.splice(kept.indexOf(choices), 1)
      },
      missing: ({ label }) => did.push(`without ${label}`),
      show: (problem) => did.push(`told ${problem}`),
    },
    async open(deviceId = 'default') {
      await open()
      // Logged after the wait, so an `open` that rejects leaves no entry.
      did.push(`from ${deviceId}`)
      return capture
    },
    transcribe: async () => answers.shift() ?? TEXT,
  })
  const isIn = (kind: string) => vi.waitFor(() => expect(dictation.view().phase.kind).toBe(kind))
  return {
    capture,
    dictation,
    did,
    isIn,
    landed: () => did.filter((each) => each.startsWith('landed ')),
    kept,
    text: () => text,
    type: (words: string) => void (text += words),
    say: async (...said: (DictationEvent | undefined)[]) => {
      events.push(...said)
      wake()
      // The queue empties only if a stream is being read. Otherwise this times out and fails the
      // test.
      await vi.waitFor(() => expect(events).toEqual([]))
      // Lets the pending promise callbacks run, so that the last event has taken effect when `say`
      // returns.
      await new Promise((resolve) => setImmediate(resolve))
    },
    begin: async (options: Partial<DictationStart> = {}) => {
      await dictation.start({
        deliver(words, instead) {
          // With "All off and more" in the field, the words "All of it" instead of "All off" give
          // "All of it and more". If the old words are gone, the new ones are appended.
          text = instead && text.includes(instead) ? text.replace(instead, words) : `${text}${words}`
          // The length after a push is at least 1, so this field reports that it had a place for
          // the words.
          return did.push(`landed ${words}`) > 0
        },
        remember() {
          const before = text
          return () => text === before
        },
        ...options,
      })
    },
  }
}

test('live text is inserted at Stop, including what was recorded before the stream had opened', async () => {
  const { begin, capture, dictation, did, isIn, say } = speak()
  // No device has the id "old", but one has the label "Desk", so the recording comes from "new".
  await begin({ microphone: { deviceId: 'old', label: 'Desk' } })
  // Sent before the stream has an id, so it must be held back and fed first once "open" arrives.
  capture.onChunk(new Blob(['1']))
  await say({ type: 'open', id: 'one' })
  capture.onChunk(new Blob(['2']))
  await say(final('Hello'), { type: 'text', final: false, text: 'the' })
  expect(landingWords(dictation.view())).toEqual({ settled: 'Hello', interim: 'the' })
  // Not awaited, because stopping waits for the end event that is only said further down.
  void dictation.stop(() => did.push('sent'))
  await vi.waitFor(() => expect(did).toContain('finish'))
  await say(final('there'), ended(), undefined)
  await isIn('idle')
  await vi.waitFor(() => expect(did).toContain('released'))
  // The final "there" has replaced the interim "the". The hold is released last, after the message
  // has been sent.
  expect(did).toEqual(['from new', 'cue start', 'fed 1', 'fed 2', 'cue stop', 'finish', 'landed Hello there', 'sent', 'released'])
})

// In each case the stream fails before Stop, so the whole recording has to be transcribed. An end
// that comes by itself counts as a failure too, even though it says that it is complete.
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

test('the service’s limit ends the recording, and its text is inserted', async () => {
  const { begin, did, isIn, say } = speak()
  await begin()
  // Nobody presses Stop here: the limit itself stops the recording. The live words land, since the
  // stream did its job up to the end.
  await say({ type: 'open', id: 'one' }, final('Hello'), ended('limit'), undefined)
  await isIn('idle')
  expect(did.slice(-3)).toEqual(['landed Hello', 'told limit', 'released'])
})

test('a failed recording is kept until its words arrive or the person discards it, whatever is dictated meanwhile', async () => {
  const failed = { ok: false, failure: { kind: 'connection' } } as const
  const { begin, dictation, did, kept, landed, text } = speak({ answers: [failed, failed, TEXT, failed] })
  const released = () => did.filter((each) => each === 'released').length
  await begin()
  await dictation.stop(() => did.push('sent'))
  // The app still asks before it quits.
  expect([did.at(-2), released(), kept.length]).toEqual(['kept after connection', 1, 1])
  await begin()
  // Does nothing, because another dictation is in progress. Canceling that one releases its hold
  // and leaves the notice alone.
  kept[0].retry()
  dictation.cancel()
  expect([released(), kept.length]).toEqual([2, 1])
  // The second answer fails as well, so the recording is kept again under a new notice and a new
  // hold, and the old hold is released.
  kept[0].retry()
  await vi.waitFor(() => expect(did.filter((each) => each === 'kept after connection')).toHaveLength(2))
  await vi.waitFor(() => expect(released()).toBe(3))
  // The third answer succeeds. The field hasn't changed since the failure, so the `onLanded` given
  // to the first Stop still runs.
  kept[0].retry()
  await vi.waitFor(() => expect(did).toContain('sent'))
  await vi.waitFor(() => expect([released(), kept.length]).toEqual([4, 0]))
  await begin()
  await dictation.stop()
  kept[0].discard()
  // The last recording released one hold at Stop and one when it was discarded, which makes 6. Its
  // words never landed.
  expect([released(), kept.length, landed().length, text()]).toEqual([6, 0, 1, 'All of it'])
})

test.each([
  ['unchanged', '', 'All of it', true],
  ['written on', ' and more', 'All of it and more', false],
])('words heard live stay if transcribing fails, and are replaced later in a text that is %s', async (_, typed, whole, isSent) => {
  const { begin, dictation, did, kept, say, text, type } = speak({ answers: [{ ok: false, failure: { kind: 'server' } }, TEXT] })
  await begin()
  await say({ type: 'open', id: 'one' }, final('All'), { type: 'text', final: false, text: 'off' }, { type: 'lost' }, undefined)
  await dictation.stop(() => did.push('sent'))
  // The settled "All" and the interim "off" are joined and inserted when transcribing fails.
  expect(text()).toBe('All off')
  type(typed)
  kept[0].retry()
  await vi.waitFor(() => expect(text()).toBe(whole))
  // The message is sent late only if nobody has touched the text since the failure.
  expect(did.includes('sent')).toBe(isSent)
})

test('the person is told that a recording has reached the longest time', async () => {
  // Exactly the longest time, which already counts as reached, so the first check of the timer
  // stops the recording.
  const { begin, did, isIn } = speak({ length: 10 * 60_000 })
  await begin()
  await isIn('idle')
  expect(did.slice(-3)).toEqual(['landed All of it', 'told limit', 'released'])
})

// "without Gone" shows how far a start got: access is checked before the devices are looked up, so
// a refusal leaves no such entry. A recording of 100 ms is under the minimum of 500 ms and is
// dropped, although "Hello" was heard live.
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
  // After a refusal no live stream is opened, so nothing would take these events from the queue.
  if (given.length) await say({ type: 'open', id: 'one' }, final('Hello'))
  await dictation.stop()
  expect(did).toEqual(expected)
  // `toEqual` ignores keys that are undefined, so this also shows that the live view and the
  // stream were cleared.
  expect(dictation.view()).toEqual({ phase: { kind: 'idle' } })
})

test('a recording canceled while the microphone opens leaves it closed', async () => {
  const opening = Promise.withResolvers<void>()
  const { begin, dictation, did, isIn } = speak({ open: () => opening.promise })
  // Not awaited, since the start hangs on `opening` until the test resolves it.
  const begun = begin({ isSilent: true })
  await isIn('starting')
  dictation.cancel()
  opening.resolve()
  await begun
  // The microphone opens after the cancel and is closed at once. No hold was taken, so none is
  // released.
  expect(did).toEqual(['from default', 'thrown away'])
  expect(dictation.view().phase.kind).toBe('idle')
})

test('if the person turns out to be signed out before anything is recorded, they are told', async () => {
  const opening = Promise.withResolvers<void>()
  const { begin, dictation, did, isIn, say } = speak({ open: () => opening.promise })
  const begun = begin({ isSilent: true })
  await isIn('starting')
  // The live stream is opened before the microphone, so its refusal can arrive while the
  // microphone is still opening.
  await say({ type: 'unavailable', failure: { kind: 'signed-out' } })
  opening.resolve()
  await begun
  // The notice comes first, and the microphone that opens afterwards is closed without recording.
  expect(did).toEqual(['told signed-out', 'from default', 'thrown away'])
  expect(dictation.view().phase.kind).toBe('idle')
})

test('if the sign-in is refused while the person speaks, all that they say is transcribed after they have logged in', async () => {
  const { begin, dictation, did, isIn, kept, landed, say } = speak({ answers: [{ ok: false, failure: { kind: 'signed-out' } }] })
  await begin({ isSilent: true })
  await say({ type: 'unavailable', failure: { kind: 'signed-out' } })
  // Once there is a recorder, the refusal doesn't interrupt the person and shows no notice yet.
  expect([did, dictation.view().phase.kind]).toEqual([['from default'], 'recording'])
  await dictation.stop()
  // Nothing was heard live, so there are no words to insert when transcribing fails.
  expect([did.at(-1), landed()]).toEqual(['released', []])
  expect(did).toContain('kept after signed-out')
  // The only prepared answer is used up, so this attempt gets `TEXT`.
  kept[0].retry()
  await isIn('idle')
  expect(landed()).toHaveLength(1)
})
