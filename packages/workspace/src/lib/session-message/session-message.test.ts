/*
 * Pins down how stored parts and messages are read and what is then derived from them. The first
 * two groups pass data through the schemas, partly in forms that this build doesn't know, and
 * check what is kept, dropped or refused. The last group builds messages by hand and checks the
 * functions that find the last reply, word errors and sort parts. The constants at the top are
 * shared by the tests, which spread them into new objects instead of changing them.
 */
import { describe, expect, test } from 'vitest'
import { StoreId } from '../ids/store-id.ts'
import { SessionMessage, type MessageMetadata } from './message.ts'
import { SessionMessagePart, type DataPart, type ToolPart } from './part.ts'
import { inConversation, isCommitPart, isStillArriving, isTypedByUser } from './predicates.ts'
import { describeMessageError } from './error-words.ts'
import { lastAssistantTextIn, textForMessage } from './readings.ts'
import { STOPPED_CALL_TEXTS } from './stopped-call.ts'

const sessionId = StoreId.newSessionId()
const messageId = StoreId.newMessageId()
const createdAt = new Date('2026-05-04T09:30:00Z')
const metadata = { id: StoreId.newPartId(), createdAt, messageId, sessionId }
/**
 * Has no `input`, and its error text is none of `STOPPED_CALL_TEXTS`, so `stopOf` takes it for a
 * call that failed by itself. Tests that need a stopped call replace the text.
 */
const call = { type: 'tool-bash', toolCallId: 'c1', state: 'output-error', errorText: 'bad input', metadata }

describe('a stored part', () => {
  // The rows leave out `metadata`, which the test adds, so that each row is also the exact result
  // expected of `toUIPart`.
  test.each([
    { type: 'text', text: 'Hello' },
    { type: 'reasoning', text: 'Hm', state: 'done', providerMetadata: { anthropic: { signature: 'x' } } },
    { type: 'source-url', sourceId: 's', url: 'https://a.example', title: 'A' },
    { type: 'source-document', sourceId: 's', mediaType: 'application/pdf', title: 'A', filename: 'a.pdf' },
    { type: 'file', mediaType: 'image/png', url: 'data:,', filename: 'a.png' },
    { type: 'step-start' },
    { type: 'data-intent', data: { text: 'x' }, id: 'd1' },
    {
      type: 'tool-bash',
      toolCallId: 'c1',
      state: 'some-later-state',
      input: { command: 'ls' },
      output: { exitCode: 0 },
      preliminary: true,
      providerExecuted: false,
      approval: { id: 'a', approved: true, reason: 'ok' },
      title: 'List',
      callProviderMetadata: { google: { thought: 'x' } },
    },
  ])('of type $type is read whole', (part) => {
    const read = SessionMessagePart.coerce({ ...part, metadata, fromALaterBuild: 1 })
    // `toStrictEqual` also fails on keys that are present but undefined. The extra field must be
    // gone, and no optional field may appear that the row didn't have.
    expect(read).toStrictEqual({ ...part, metadata })
    expect(SessionMessagePart.toUIPart(read)).toStrictEqual(part)
    expect(SessionMessagePart.RecordSchema.parse({ ...part, metadata })).toStrictEqual(read)
  })

  // The first type has no schema at all, while the second is known but its empty list is refused.
  // Both become a `data-unknown` part that keeps the metadata and the id and says why it couldn't
  // be read.
  test.each([
    ['data-later', { a: 1 }, 'no schema for data-later'],
    ['data-jobEvent', { events: [] }, 'Too small'],
  ])('of type %s that this build cannot read keeps its place', (type, data, reason) => {
    expect(SessionMessagePart.coerce({ type, data, metadata, id: 'd1' })).toEqual({
      type: 'data-unknown',
      data: { originalType: type, reason: expect.stringContaining(reason) },
      metadata,
      id: 'd1',
    })
  })

  test('of a call that failed to parse shows what the model wrote', () => {
    // `rawInput` moves to `input` only if there is no input. In the next line, even an empty
    // object counts as one and the raw text is dropped.
    expect(SessionMessagePart.coerce({ ...call, rawInput: '{"com' })).toStrictEqual({ ...call, input: '{"com' })
    expect(SessionMessagePart.coerce({ ...call, input: {}, rawInput: '{"com' })).toStrictEqual({ ...call, input: {} })
  })

  // The last row would be complete if it had `metadata`. `later` has neither the `data-` nor the
  // `tool-` prefix, so it can't fall back to `data-unknown` as `data-later` does.
  test.each([
    null,
    'text',
    { type: 'text', metadata },
    { type: 'tool-bash', metadata },
    { type: 'later', metadata },
    { type: 'step-start' },
  ])('cannot be made of %j', (value) => expect(() => SessionMessagePart.coerce(value)).toThrow(/invalid/i))

  test('is no record of a log while its times are text or its message is unknown', () => {
    const part = { type: 'text', text: 'Hello' }
    expect(SessionMessagePart.RecordSchema.safeParse({ ...part, metadata: { ...metadata, createdAt: 'yesterday' } }).success).toBe(false)
    // A session's id is well formed but of the wrong kind, so the schema has to tell the two kinds
    // of id apart.
    expect(SessionMessagePart.RecordSchema.safeParse({ ...part, metadata: { ...metadata, messageId: sessionId } }).success).toBe(false)
  })

  test('is not lost for what another build told of it in a form of its own', () => {
    // Unlike the time and the message id above, these two fields may be dropped when their values
    // don't fit. `toEqual` ignores keys that are undefined, so it doesn't matter whether they are
    // removed or emptied.
    const read = SessionMessagePart.RecordSchema.parse({ ...call, metadata: { ...metadata, endedAt: null, stoppedBy: 'a-later-one' } })
    expect(read).toEqual(call)
  })
})

describe('a stored message', () => {
  test('keeps what other builds wrote beside what this one knows', () => {
    const error = { kind: 'api-call', message: 'No', statusCode: 429, headers: { a: 'b' } }
    const stored = { id: messageId, role: 'assistant', metadata: { createdAt, sessionId, error, later: { a: 1 } } }
    // Unknown fields survive here, both in the metadata and inside the error, whereas unknown
    // fields of a part are removed.
    expect(SessionMessage.Schema.parse(stored)).toStrictEqual(stored)
  })

  test('stays readable when a later build names a new kind of error', () => {
    const stored = { id: messageId, role: 'assistant', metadata: { createdAt, sessionId, error: { kind: 'later', message: 'No' } } }
    // Only the kind is replaced. The message stays, so there is still something to show.
    expect(SessionMessage.Schema.parse(stored).metadata.error).toEqual({ kind: 'unknown', message: 'No' })
  })

  test('is not lost for what another build told of it in a form of its own', () => {
    // Every one of these values has the wrong form for its field. `finishReason` is valid and must
    // remain, which shows that each field is dropped by itself and not the metadata as a whole.
    const told = {
      aiGatewayModel: { id: 'x' },
      apps: ['slack'],
      environment: { cores: 8 },
      error: 'No',
      folders: ['/home/sam'],
      msToFinish: null,
      realRole: 'developer',
      usage: 'much',
    }
    const stored = { id: messageId, role: 'assistant', metadata: { createdAt, sessionId, ...told, finishReason: 'stop' } }
    expect(SessionMessage.Schema.parse(stored).metadata).toEqual({ createdAt, sessionId, finishReason: 'stop' })
  })

  test('goes to the model client in the role that it speaks in', () => {
    const message: SessionMessage = {
      id: messageId,
      role: 'session-context',
      metadata: { createdAt, sessionId, realRole: 'user' },
      parts: [{ type: 'text', text: 'Hello', metadata }],
    }
    // The role comes from `realRole`, not from the stored `session-context`. The metadata of the
    // message and of its part is left out.
    expect(SessionMessage.toUIMessages([message])).toEqual([{ id: messageId, role: 'user', parts: [{ type: 'text', text: 'Hello' }] }])
  })
})

describe('readings', () => {
  // An empty text gives a reply without parts, not one with an empty text part.
  const reply = (text: string, more: Partial<MessageMetadata> = {}): SessionMessage => ({
    id: StoreId.newMessageId(),
    role: 'assistant',
    metadata: { createdAt, sessionId, ...more },
    parts: text ? [{ type: 'text', text, metadata }] : [],
  })

  test('the last text is that of the last reply, and only if it was successful', () => {
    const error = { kind: 'api-call' as const, message: 'No' }
    // Parts are joined with a line feed and only the ends are trimmed: ` One ` and `two\n` become
    // `One \ntwo`, with the space after `One` intact.
    expect(textForMessage({ parts: [...reply(' One ').parts, ...reply('two\n').parts] })).toBe('One \ntwo')
    expect(lastAssistantTextIn([reply('One'), reply('Two')])).toBe('Two')
    expect(lastAssistantTextIn([reply('One'), reply('')])).toBeUndefined()
    expect(lastAssistantTextIn([reply('One'), reply('Halfw', { error })])).toBeUndefined()
    // The metadata names no stopper, so only this exact text shows that the person stopped the
    // call.
    const stopped = { ...call, errorText: STOPPED_CALL_TEXTS.person }
    const underWay = reply('Let me look.')
    expect(lastAssistantTextIn([{ ...underWay, parts: [...underWay.parts, stopped as ToolPart] }])).toBeUndefined()
    expect(lastAssistantTextIn([])).toBeUndefined()
  })

  test('the last text begins where it did before it broke off, unless a call came after its last word', () => {
    const broken = (text: string, parts: ToolPart[] = []) => {
      const begun = reply(text, { finishReason: 'length' })
      return { ...begun, parts: [...begun.parts, ...parts] }
    }
    // `goesOn` marks a reply that continues the one before it. `goingOn` puts this note ahead of
    // the text.
    const note = { type: 'data-requestNote', data: { kind: 'output-limit', text: 'Go on', goesOn: true }, metadata } as const
    const goingOn = (text: string) => ({ ...reply(text), parts: [note, ...reply(text).parts] })
    expect(lastAssistantTextIn([broken('The cat '), goingOn('sat.')])).toBe('The cat sat.')
    // The word that was cut off isn't doubled: `The cat sa` and `sat.` give `The cat sat.`, not
    // `The cat sasat.`. The empty reply between them doesn't break the chain.
    expect(lastAssistantTextIn([broken('The cat sa'), broken(''), goingOn('sat.')])).toBe('The cat sat.')
    expect(lastAssistantTextIn([broken('I look.', [call as ToolPart]), goingOn('It sat.')])).toBe('It sat.')
  })

  test('a finished report stands if the step that corrects its links fails or is stopped', () => {
    const report = reply('All is done.', { finishedAt: createdAt })
    const asked = { ...reply('Once more'), role: 'user' as const }
    const failed = reply('All is', { error: { kind: 'api-call', message: 'No' } })
    const looks = reply('I look.', { finishedAt: createdAt })
    // Has a finish time like the report but ends with a call, so it doesn't count as a report.
    // That is why the search passes over it below and finds nothing when it stands alone before a
    // failure.
    const looking = { ...looks, parts: [...looks.parts, call as ToolPart] }
    expect(lastAssistantTextIn([asked, report, failed])).toBe('All is done.')
    expect(lastAssistantTextIn([report, looking, failed, failed])).toBe('All is done.')
    expect(lastAssistantTextIn([report, reply('All is done. Really.', { finishedAt: createdAt })])).toBe('All is done. Really.')
    // That report was of other work.
    expect(lastAssistantTextIn([report, asked, failed])).toBeUndefined()
    expect(lastAssistantTextIn([looking, failed])).toBeUndefined()
  })

  // `constructor` is a key that every plain object inherits, so a careless lookup by
  // classification would find a function instead of no entry. A status of 402 outweighs `auth`,
  // and the code in the body outweighs a status of 500. The body `null` is valid JSON without any
  // fields to read.
  test.each([
    [{ kind: 'aborted', reason: 'timeout' }, 'The model stopped answering'],
    [{ kind: 'api-call', classification: 'usage-limit' }, 'Your account is out of usage for now'],
    [{ kind: 'api-call', classification: 'constructor' }, 'The request to the model failed'],
    [{ kind: 'api-call', classification: 'auth', statusCode: 402 }, 'Your account has run out of credit'],
    [{ kind: 'api-call', classification: 'unknown', statusCode: 404 }, 'The provider doesn’t have this model'],
    [{ kind: 'api-call', classification: 'transient' }, 'The provider can’t be reached'],
    [
      { kind: 'api-call', classification: 'transient', statusCode: 500, responseBody: '{"error":{"code":"provider_unreachable"}}' },
      'The provider can’t be reached',
    ],
    [{ kind: 'api-call', classification: 'transient', statusCode: 500, responseBody: 'null' }, 'The provider had a problem'],
  ] as const)('an error of %j is shown as "%s"', (error, summary) => {
    expect(describeMessageError({ message: 'x', ...error }).summary).toBe(summary)
  })

  test('a field of a streaming input is complete once another one starts after it', () => {
    const streaming = { state: 'input-streaming', input: { activity: 'Read', command: 'l' } } as const
    // The order of the keys decides. `activity` is complete because `command` follows it,
    // `command` is last and may still grow, and `later` hasn't begun.
    expect(['activity', 'command', 'later'].map((field) => isStillArriving(streaming, field))).toEqual([false, true, true])
    expect(isStillArriving({ ...streaming, state: 'input-available' }, 'command')).toBe(false)
  })

  test('the conversation shows text and shared notes, while steps and notes for developers are read separately', () => {
    const types = ['text', 'source-url', 'data-taskEvent', 'reasoning', 'tool-bash', 'data-requestNote', 'data-stepFacts']
    expect(types.filter((type) => inConversation({ role: 'assistant' }, { type }))).toEqual(['text', 'source-url', 'data-taskEvent'])
    // The role alone can keep a part out, even a text that would be shown in a reply.
    expect(inConversation({ role: 'session-context' }, { type: 'text' })).toBe(false)
  })

  test('a message with added news about apps still belongs to the person, unless the news is all of it', () => {
    // Both messages contain a text part, so only `carried` makes the difference.
    const news = (data: object) => isTypedByUser({ parts: [{ type: 'data-appEvent', data }, { type: 'text' }] })
    expect([news({ carried: true }), news({})]).toEqual([true, false])
  })

  test('a call is written to the disk once it has a result', () => {
    const running: ToolPart = { type: 'tool-bash', toolCallId: 'c', state: 'input-available', metadata }
    const note: DataPart = { type: 'data-requestNote', data: { kind: 'turn', text: 'x' }, metadata }
    // The note has no result to wait for and still doesn't count. Only the call with an outcome
    // does, and a failure is an outcome too.
    expect([running, { ...running, state: 'output-error' as const }, note].map(isCommitPart)).toEqual([false, true, false])
  })
})
