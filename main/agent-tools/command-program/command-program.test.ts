import path from 'node:path'
import { expect, test } from 'vitest'
import { z } from 'zod'
import type { CallScope, ShellCommandContext } from '../../shell/contracts.ts'
import { CHAT, createChatDisk, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../../shell/file-system/shell-fs.ts'
import { takeRoleRefusals } from '../capabilities/availability.ts'
import { CapabilityFailure, defineCapability, type Capability, type GateAnswer } from '../capabilities/capability.ts'
import { describeWritten } from './subcommand.ts'
import { generatedCommand } from './generated-command.ts'
import { createTesselwickCommand } from './tesselwick-command.ts'

let gate: GateAnswer = { kind: 'allowed' }
const REGISTRY: Capability[] = [
  defineCapability({
    name: 'notes.add',
    summary: 'Adds a note.',
    input: z.object({
      title: z.string(),
      body: z.string().optional(),
      tags: z.array(z.string()).optional().describe('what it is about'),
      pages: z.array(z.int()).optional(),
      fields: z.record(z.string(), z.string()).optional(),
      where: z.union([z.object({ id: z.number() }), z.string()]).optional(),
      dueDays: z.number().default(3),
      color: z.enum(['red', 'blue']).optional(),
      pinned: z.boolean().optional(),
    }),
    gate: () => gate,
    run: (input) => input,
    text: (output) => JSON.stringify(output),
    surfaces: {
      cli: { words: ['notes', 'add'], aliases: ['new'], positional: ['title'], rest: true, stdin: 'body', help: 'More.\n\nLast.' },
    },
  }),
  defineCapability({
    name: 'notes.list',
    summary: 'Lists notes.',
    input: z.object({ ids: z.array(z.string()).optional(), old: z.boolean().default(false) }),
    run: ({ ids = [], old }) => ({ ids, old }),
    text: ({ ids, old }) => `${ids.length} notes${old ? ', old' : ''}`,
    surfaces: { cli: { words: ['notes', 'list'], positional: ['ids'] } },
  }),
  defineCapability({
    name: 'notes.say',
    summary: 'Says it.',
    input: z.object({ text: z.string().optional() }),
    run: ({ text }) => {
      if (!text) throw new CapabilityFailure('say needs words.')
      return text
    },
    text: (text) => text,
    surfaces: { cli: { words: ['notes', 'say'], positional: ['text'], rest: true, stdin: 'text' } },
  }),
  defineCapability({
    name: 'chief.new',
    summary: 'For the chat.',
    input: z.object({}),
    where: { roles: ['chat'], roleRefusal: 'only the chat does that.' },
    run: () => null,
    text: () => '',
    surfaces: { cli: { words: ['chief', 'new'] } },
  }),
  defineCapability({
    name: 'chief.end',
    summary: 'For the chat too.',
    input: z.object({}),
    where: { roles: ['chat'] },
    run: () => null,
    text: () => '',
    surfaces: { cli: { words: ['chief', 'end'] } },
  }),
]

async function program() {
  const disk = createChatDisk()
  const layout = await disk.layout()
  const { fs } = await shellFs(layout)
  const scope: CallScope = { chatId: CHAT, sessionId: SESSION, role: 'task', layout }
  const commandOf = (word: string) =>
    generatedCommand({ bare: 'list', name: `tesselwick ${word}`, scope, usage: (lines) => `Usage: ${word}\n${lines}`, word }, REGISTRY)
  const command = createTesselwickCommand([
    { word: 'notes', summary: 'Notes.', command: commandOf('notes') },
    { word: 'chief', summary: 'Hidden.', command: commandOf('chief'), listed: false },
  ])
  const run = (words: string[], stdin = '') => {
    const context: ShellCommandContext = {
      fs,
      cwd: layout.chat.shellRoot,
      env: new Map(),
      stdin: Buffer.from(stdin),
      exec: () => Promise.reject(new Error('Runs nothing else')),
      getRegisteredCommands: () => [],
    }
    return command.execute(words, context)
  }
  return { disk, run }
}

test('arguments are parsed by the fields of the called capability', async () => {
  const { run } = await program()
  const input = async (words: string[], stdin?: string) => {
    const { exitCode, stderr, stdout } = await run(['notes', ...words], stdin)
    return exitCode ? stderr : (JSON.parse(stdout) as unknown)
  }
  const words = ['add', 'buy', 'milk', '--tags', 'a', '--tags=b=c', '--pages', '4', '--fields', 'x=1=2', '--due-days', '7', '--pinned']
  expect(await input(words, ' at the\nshop \n')).toEqual({
    title: 'buy milk',
    body: 'at the\nshop',
    tags: ['a', 'b=c'],
    pages: [4],
    fields: { x: '1=2' },
    dueDays: 7,
    pinned: true,
  })
  expect(await input(['new', '--where', '{"id":3}', '--', '--odd'])).toEqual({ title: '--odd', where: { id: 3 }, dueDays: 3 })
  expect(await input(['add', 'x', '--where', 'here', '--color', 'red', '--color', 'blue'])).toMatchObject({ where: 'here', color: 'blue' })
  // Parsed as a number, the id would change.
  const long = '{"id":12345678901234567890}'
  expect(await input(['add', 'x', '--where', long])).toMatchObject({ where: long })
  expect(await input(['list', '--json', 'a', 'b'])).toEqual({ ids: ['a', 'b'], old: false })
  expect(await input(['--old', '--json'])).toEqual({ ids: [], old: true })
})

test.each<[words: string[], stdin: string, expected: unknown]>([
  [
    ['nothing'],
    '',
    expect.stringMatching(/^tesselwick: unknown command "nothing"\.\n\nUsage: tesselwick <command> \.\.\.\n\n {2}notes {2}Notes\.\n\n/),
  ],
  [['notes', 'drop'], '', expect.stringMatching(/^tesselwick notes: unknown subcommand "drop"\.\n\nUsage: notes\n/)],
  [
    ['notes', 'add', 'x', '--json=1'],
    '',
    expect.stringMatching(
      /^tesselwick notes: unknown flag --json on `tesselwick notes add`\.\n\n {2}tesselwick notes add\|new <title>\.\.\. /,
    ),
  ],
  [['notes', 'add', 'x', '--out'], '', expect.stringMatching(/^tesselwick notes: --out needs a value\.\n\n/)],
  [['notes', 'add', 'x', '--fields', '=1'], '', 'tesselwick notes: --fields takes <key>=<value> (got "=1").\n'],
  [['notes', 'add', 'x', '--due-days', 'soon'], '', expect.stringMatching(/^tesselwick notes: dueDays: .*expected number/)],
  [['notes', 'add'], '', expect.stringMatching(/^tesselwick notes: title: /)],
  [
    ['notes', 'say', 'two', 'words'],
    'more',
    'tesselwick notes: unexpected arguments "two", "words" beside the text on stdin. A word with a space in it needs quotes.\n',
  ],
  [['notes', 'say'], '', 'tesselwick notes: say needs words.\n'],
  [['notes', 'list', '--out', '/etc/no'], '', expect.stringMatching(/^tesselwick notes: cannot write \/etc\/no: /)],
  [['chief', 'new'], '', 'tesselwick chief: only the chat does that.\n'],
  [['chief', 'end'], '', expect.stringMatching(/^tesselwick chief: only the chat has chief\.end\. /)],
])('%j fails with its reason', async (words, stdin, expected) => {
  const { run } = await program()
  const answer = await run(words, stdin)
  expect(answer).toMatchObject({ exitCode: 1, stdout: '' })
  expect(answer.stderr).toEqual(expected)
  expect(takeRoleRefusals(SESSION)).toEqual(words[0] === 'chief' ? [`tesselwick ${words.join(' ')}`] : [])
})

test('help is available at every level, and never fails', async () => {
  const { run } = await program()
  for (const words of [[], ['help'], ['-h']])
    expect(await run(words)).toMatchObject({ exitCode: 0, stdout: expect.stringContaining('Usage: tesselwick') })
  for (const words of [['help'], ['--help'], ['add', 'x', '-h']]) {
    const { exitCode, stdout } = await run(['notes', ...words])
    expect(exitCode).toBe(0)
    expect(stdout).toContain(
      [
        "  tesselwick notes add|new <title>... [--tags <tags>]... [--pages <pages>]... [--fields <key>=<value>]... [--where '<json>'] [--due-days <due-days>] [--color red|blue] [--pinned] [<<'EOF' ... EOF]",
        '      Adds a note.',
        '      More.',
        '',
        '      Last.',
        '      --tags: what it is about',
        '  tesselwick notes list [<ids>...] [--old]',
      ].join('\n'),
    )
  }
})

test('a result is written to a file by the rules of the shell, and a waiting call has its own exit code', async () => {
  const { disk, run } = await program()
  const words = ['notes', 'list', 'é', '--json', '--out', 'notes.json']
  expect(await run(words)).toEqual({
    exitCode: 0,
    stdout: 'Wrote notes.json: JSON, an object with keys "ids", "old", 26 bytes.\n',
    stderr: '',
  })
  expect(disk.read(path.join(disk.work, 'notes.json'))).toBe('{"ids":["é"],"old":false}\n')
  gate = { kind: 'card', askId: 'ask_1', message: 'A card is up.' }
  expect(await run(['notes', 'add', 'x'])).toEqual({ exitCode: 2, stdout: '', stderr: 'A card is up.\n' })
  gate = { kind: 'read-first', guides: [{ app: 'a', guide: 'Read me' }] }
  expect(await run(['notes', 'add', 'x'])).toMatchObject({ exitCode: 3, stdout: '', stderr: expect.stringMatching(/Read me\n$/) })
  gate = { kind: 'allowed' }
})

test('describes what was written in a few words', () => {
  expect(describeWritten('one\ntwo')).toBe('text, 2 lines')
  expect(describeWritten('[1,2]')).toBe('JSON, an array of 2')
  expect(describeWritten('null')).toBe('JSON')
  const many = Object.fromEntries(Array.from({ length: 10 }, (_, index) => [`${'k'.repeat(50)}${index}`, 1]))
  expect(describeWritten(JSON.stringify({ ...many, a: 1 }))).toMatch(/^JSON, an object with keys ("k{40}", ){7}"k{40}" and 3 more$/)
})
