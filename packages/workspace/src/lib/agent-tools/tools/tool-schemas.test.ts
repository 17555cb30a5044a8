/*
 * Checks that the tool schemas keep everything a stored call contains, and that two helpers read
 * stored calls correctly. A table has sample pairs of input and output under each tool's name. The
 * first test runs once per tool, sends its pairs through JSON and its schemas, and then looks at
 * the JSON Schema made from the input. The other two tests give `chooseQuestions` and
 * `askedOnCard` whole, older, incomplete and absent data, and one of them takes its sample from
 * the same table.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { StoreId } from '../../ids/store-id.ts'
import { chooseQuestions } from './choose.ts'
import { askedOnCard } from './connect-app.ts'
import { TOOL_NAMES, TOOL_SCHEMAS, type ToolInput, type ToolName, type ToolOutput } from './tool-schemas.ts'

/**
 * Spread into the results of several file tools, so it may contain only keys that each of their
 * schemas declares. An extra key would be dropped in parsing and fail the comparison.
 */
const path = { filePath: './a.md', modifiedAt: 1_777_000_000_000 }
/**
 * Used whole as the screenshot of `bash` and spread into the image result of `read_file`, so both
 * schemas must know each key.
 */
const image = { mimeType: 'image/png', width: 1000, height: 600, viewWidth: 1000, viewHeight: 600, base64Data: '' }
const provider = { displayName: 'Mine', id: 'c1', type: 'openai' }
/**
 * Stands both for the corners that a call asks for and for those that its result reports.
 */
const region = { x1: 0, y1: 0, x2: 9, y2: 9 }

/** Complete calls as they are stored, with all possible fields. */
const CALLS: { [Name in ToolName]: [ToolInput<Name>, ToolOutput<Name>][] } = {
  ask_permission: [
    [
      { kind: 'folder', target: '~/Docs', reason: 'To read it' },
      { state: 'asked', target: '/home/sam/Docs' },
    ],
    [
      { kind: 'app', target: 'Mail', reason: 'x' },
      { state: 'refused', message: 'No', inSettings: true, why: 'You turned it off' },
    ],
  ],
  bash: [
    [
      { command: 'npm start', counts: 'rows added', yieldMs: 5000 },
      {
        command: 'npm start',
        commands: ['npm'],
        exitCode: 0,
        output: 'up',
        stderr: 'warn',
        durationMs: 9,
        truncated: true,
        processId: 'bg_1',
        pids: [4],
        logFilePath: 'bg_1.log',
        logOmittedBytes: 1,
        logWriteError: 'full',
        omittedBytes: 2,
        backgrounded: true,
        movedForMessageFrom: 'person',
        ran: [
          {
            name: 'npm',
            source: 'path',
            program: '/usr/bin/npm',
            sandbox: 'bwrap',
            reason: 'no-bundled-program',
            count: 2,
            failed: 1,
            exitCode: 1,
            stderr: 'x',
          },
        ],
        handOffs: [
          { kind: 'created', sessionId: StoreId.newSessionId() },
          { kind: 'sent', sessionId: StoreId.newSessionId(), messageId: StoreId.newMessageId() },
        ],
        asks: ['a1'],
        appGuides: [{ app: 'linear', guide: 'a digest' }],
        browserSkill: { name: 'agent-browser', content: 'Use it', contentTruncated: false, earlier: true },
        pageAfter: {
          after: 'click',
          kind: 'delta',
          omittedLines: 1,
          summarized: true,
          said: 'Saved',
          showing: 'Hi',
          text: 'x',
          title: 'A',
          url: 'https://a',
        },
        screenshot: image,
      },
    ],
  ],
  choose: [
    [
      { questions: [{ question: 'Which?', header: 'Kind', choices: [{ label: 'A' }], multiSelect: false }] },
      { asked: true, answer: { replies: [{ picked: ['A'] }], note: 'x' }, inReply: true },
    ],
  ],
  connect_app: [
    [
      { slug: 'linear', slugs: ['notion'], reason: 'x' },
      {
        results: [
          { state: 'asked', slug: 'linear', name: 'Linear', kind: 'web', site: 'linear.app', runs: 'npx x', url: 'https://linear.app' },
          { state: 'connected', slug: 'notion', name: 'Notion' },
          { state: 'failure', slug: 'figma', message: 'No guide' },
        ],
      },
    ],
  ],
  edit_file: [
    [
      { filePath: 'a', oldString: 'x', newString: '', replaceAll: true },
      { ...path, diff: '@@' },
    ],
  ],
  generate_image: [
    [
      { prompt: 'A moon', filePath: 'moon', parameters: { aspect_ratio: '1:1', seed: 4 }, sourceImages: ['a.png'] },
      {
        state: 'success',
        images: [{ ...path, width: 1, height: 1, sizeBytes: 3 }],
        sourceImages: [path],
        appliedParameters: { seed: 4 },
        modelId: 'm',
        modelIdServed: 'n',
        provider,
        quality: 'low',
        usage: {},
      },
    ],
    [
      { prompt: 'A moon', filePath: 'moon' },
      { state: 'failure', errorMessage: 'None', errorType: 'no-image-model', responseBody: '{}' },
    ],
  ],
  load_skill: [
    [
      { name: 'pdf' },
      {
        state: 'success',
        name: 'pdf',
        skillName: 'PDF',
        origin: 'workspace',
        content: '# PDF',
        contentTruncated: false,
        files: ['scripts/run.py'],
        truncated: false,
        skillDir: '/s/pdf',
        skillFolder: '/s/pdf',
        installResults: [
          { runtime: 'node', state: 'failure', message: 'offline' },
          { runtime: 'python', state: 'skipped' },
        ],
      },
    ],
    [{ name: 'pfd' }, { state: 'not-found', name: 'pfd', suggestions: ['pdf'], available: [{ name: 'pdf', description: 'Reads PDFs' }] }],
  ],
  offer_feedback: [
    [
      { title: 'It broke', writeup: 'x' },
      { offered: true, outcome: 'sent' },
    ],
    [
      { title: 'It broke', writeup: 'x' },
      { offered: false, reason: 'recent' },
    ],
  ],
  read_file: [
    [
      { filePath: 'a.md', offset: 2, limit: 9 },
      { state: 'text', ...path, content: 'x', firstLine: 2, totalLines: 90, stoppedAt: 'limit', linesCut: true },
    ],
    [{ filePath: 'docs' }, { state: 'folder', ...path, entries: ['a.md', 'old/'], totalEntries: 2 }],
    [
      { filePath: 'a.png', region },
      {
        state: 'image',
        ...path,
        ...image,
        blob: 'b1',
        region,
        requestedRegion: region,
        regionIgnored: 'whole-image',
        renderedWidth: 9,
        renderedHeight: 9,
      },
    ],
    [{ filePath: 'a.pdf' }, { state: 'pdf', ...path, mimeType: 'application/pdf', base64Data: 'AA==' }],
    [{ filePath: 'a.mp4' }, { state: 'not-shown', filePath: 'a.mp4', message: 'Extract frames' }],
    [{ filePath: 'b.md' }, { state: 'does-not-exist', filePath: 'b.md' }],
  ],
  unavailable: [[{ anything: { at: 'all' } }, ['x']]],
  web_fetch: [
    [
      { url: 'https://a', format: 'html', maxCharacters: 9, maxAgeSeconds: 0, timeout: 3 },
      {
        state: 'success',
        url: 'https://a',
        contentType: 'text/html',
        format: 'html',
        text: 'x',
        truncated: true,
        title: 'A',
        fullTextPath: './a.html',
        cachedAgeMs: 4,
      },
    ],
  ],
  web_search: [
    [
      { query: 'moon' },
      {
        state: 'success',
        results: {
          kind: 'excerpts',
          sources: [
            {
              url: 'https://a',
              title: 'A',
              text: '',
              publishedDate: '2026',
              author: 'S',
              image: 'https://i',
              favicon: 'https://f',
              sameAs: { position: 1, query: 'x' },
            },
          ],
        },
      },
    ],
    [
      { query: 'moon' },
      {
        state: 'success',
        results: {
          kind: 'summary',
          modelId: 'm',
          modelIdServed: 'n',
          provider,
          sources: [{ title: 'A', url: 'https://a' }],
          text: 'x',
          usage: { inputTokens: 50, outputTokens: 80, totalTokens: 130 },
        },
      },
    ],
    [{ query: 'x' }, { state: 'failure', errorMessage: 'Busy', errorType: 'api-call', responseBody: '{}', busy: true }],
  ],
  write_file: [
    [
      { filePath: 'a.md', content: 'x' },
      { ...path, content: 'x', isNewFile: true },
    ],
  ],
}

// The type of `CALLS` demands an entry for each tool name, but an empty list would satisfy it and
// skip the loop below. A field is covered only if some sample contains it.
test.each(Object.values(TOOL_NAMES))('calls of %s are read completely, and the model is told their fields', (name) => {
  const { input, output } = TOOL_SCHEMAS[name]
  for (const [given, answered] of CALLS[name]) {
    // Stored calls are JSON, so the sample makes the same trip first. `parse` throws on a wrong
    // type but silently drops keys that a `z.object` doesn't declare. The strict comparison
    // exposes that: if `counts` were removed from the schema of `bash`, the parsed input would
    // lack it and the test would fail.
    expect(input.parse(JSON.parse(JSON.stringify(given)))).toStrictEqual(given)
    // The same check for results, where the discriminator picks the variant, so a field declared
    // only on another variant is lost too. The `message` of the failed `node` install survives
    // because that variant is a `looseObject`.
    expect(output.parse(JSON.parse(JSON.stringify(answered)))).toStrictEqual(answered)
  }
  // With `io: 'input'` the JSON Schema describes what a caller may send, before any defaults or
  // transforms apply.
  const told = z.toJSONSchema(input, { io: 'input' })
  // An input schema without named properties gives an empty list here and passes.
  const fields = Object.values(told.properties ?? {})
  // Looks at top-level fields only: `questions` needs a description, while `choices` inside a
  // question has none and passes. A property may also be a bare boolean in JSON Schema, which
  // can't have a description, hence the type check. Comparing with an empty list makes a failure
  // print the offending fields.
  expect(fields.filter((field) => typeof field === 'object' && !field.description)).toEqual([])
})

test('the questions of a stored call are found whichever build asked them', () => {
  const current = CALLS.choose[0][0]
  expect(chooseQuestions(current)).toEqual(current.questions)
  // Without `questions` the current schema rejects this input, so the older one reads it. Its
  // plain string `A` becomes `{ label: 'A' }`, and the header, which that shape lacks, is filled
  // in as empty.
  expect(chooseQuestions({ question: 'Which?', choices: ['A'] })).toEqual([{ question: 'Which?', header: '', choices: [{ label: 'A' }] }])
  // An input cut off while it was being written: the question has no header or choices yet, so
  // neither schema accepts it, and the result is an empty list, not an error.
  expect(chooseQuestions({ questions: [{ question: 'Whi' }] })).toEqual([])
})

test('only apps that need something from the person are on the card', () => {
  const none = { state: 'asked', slug: 'clock', name: 'Clock', kind: 'none' }
  // Differs from `none` in slug and kind but keeps the name `Clock`, so the kind alone decides
  // which of the two is on the card.
  const key = { ...none, slug: 'mail', kind: 'key' }
  // Of three results one remains: `none` falls out by its kind, and the connected app by its
  // state.
  expect(askedOnCard({ results: [none, key, { state: 'connected', slug: 'a', name: 'A' }] })).toEqual([key])
  // A call that has no output yet counts as asking for nothing and doesn't throw.
  expect(askedOnCard(undefined)).toEqual([])
})
