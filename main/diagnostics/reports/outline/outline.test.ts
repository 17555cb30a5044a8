/*
 * Checks the outlines of commands, addresses and whole session logs against tables of input and
 * expected result. Private text in the samples contains the word "secret", so besides comparing
 * exact results the tests can simply assert that this word is gone. The part helper wraps both the
 * given and the expected fields, and the log test joins its records into one log, then finds
 * results by line number.
 */
import { expect, test } from 'vitest'
import { outlineCommand } from './outline-command.ts'
import { outlineSessionLog } from './outline-log.ts'
import { hostOnly } from './sources.ts'

/**
 * One character over the longest piece that outlineCommand leaves alone, and exactly that length:
 * 81 is replaced, 80 stays.
 */
const [LONG, SHORT] = ['x'.repeat(81), 'y'.repeat(80)]

/** A command, and how a report shows it. Without the second text, the report only includes the length. */
const COMMANDS: [command: string, outlined?: string][] = [
  [`ls -la "${SHORT}" 2>&1 | head`, `ls -la "${SHORT}" 2>&1 | head`],
  [`curl -d '${LONG}' x # ${LONG}`, "curl -d '<81 chars>' x # <81 chars>"],
  [`echo ${'secret\\ '.repeat(12)}`],
  ["cat > a <<'EOF'\none secret\ntwo\n\nEOF\nls", "cat > a <<'EOF'\n<15 chars>\nEOF\nls"],
  ['cat <<A <<B\nsecret\nA\nsecrets\nB\nls', 'cat <<A <<B\n<6 chars>\nA\n<7 chars>\nB\nls'],
  ['cat <<-EOF\n\tsecret\n\tEOF\nls', 'cat <<-EOF\n<7 chars>\n\tEOF\nls'],
  ['git commit -m "$(cat <<\'EOF\'\nsecret\nEOF\n)"', 'git commit -m "$(cat <<\'EOF\'\n<6 chars>\nEOF\n)"'],
  ['cat <<EOF | wc\nsecret', 'cat <<EOF | wc\n<6 chars>'],
  ['cat <<EOF\nsecret \\$HOME $(date)\nEOF', 'cat <<EOF\n<21 chars>\nEOF'],
  // These don't start a here-document, or only another program reads it.
  ['echo "<<EOF"; cat <<EOF\nsecret\nEOF'],
  ["ssh box 'cat > a <<EOF\nsecret\nEOF'"],
  ['cat <<EOF\n$(cat <<X\nsecret\nX\n)\nEOF'],
  ['cat <<"E"OF\nsecret\nEOF'],
  ["cat <<'A B'\nsecret\nA B\n"],
  ['cat <<$X\nsecret\n$X\ncat <<EOF\nsecret\nEOF\nEOF\nsecret(', undefined],
]

test('no text in a command ever appears: at worst, the whole command is shown as a length', () => {
  // The default applies to a missing second text as well as to an explicit undefined. The command
  // with twelve escaped spaces is one such case: the parsed text lacks the backslashes, so it
  // isn't found in the command, and all 101 characters become one length.
  for (const [command, outlined = `<${command.length} chars>`] of COMMANDS) {
    // Soft expectations let the remaining commands run after a failure, and the command as the
    // message tells which one failed.
    expect.soft(outlineCommand(command), command).toBe(outlined)
    // Guards the table too: an expected text that let the word through by mistake would pass the
    // comparison above.
    expect.soft(outlineCommand(command), command).not.toContain('secret')
  }
})

test('an address is sent as its host and the length of the rest', () => {
  // The slash after the host isn't counted: "?q=socks&a=1" has 12 characters. With nothing after
  // the slash, as in the next case, the slash goes too, while the port stays.
  expect(hostOnly('https://shop.example.com/?q=socks&a=1')).toBe('https://shop.example.com/<12 chars>')
  expect(hostOnly('http://127.0.0.1:8080/')).toBe('http://127.0.0.1:8080')
  // A path has no host, so nothing but its length remains.
  expect(hostOnly('/home/nora/x')).toBe('<12 chars>')
  expect(hostOnly(undefined)).toBe('<undefined>')
})

/**
 * The fields come last, so a sample can bring its own metadata, as the one with a messageId does.
 * Otherwise the same id is on both sides of the comparison, which also shows that metadata
 * survives.
 */
const part = (fields: object) => ({ t: 'part', seq: 1, part: { metadata: { id: 'prt_1' }, ...fields } })

/** Records, and what is left of their parts. */
const PARTS: [fields: object, outlined: object][] = [
  [
    { type: 'text', text: 'Words stay', providerMetadata: { a: 1 } },
    { type: 'text', text: 'Words stay' },
  ],
  [{ type: 'reasoning', text: 'secret' }, { type: 'reasoning' }],
  [
    {
      type: 'tool-bash',
      state: 'output-available',
      callProviderMetadata: {},
      input: { command: 'tesselwick app call mail send', explanation: 'Sends it', yieldMs: 5 },
      output: {
        command: 'secret',
        commands: ['tesselwick'],
        exitCode: 1,
        output: 'secret',
        stderr: 'No such mail',
        ran: [{ name: 'tesselwick', source: 'tesselwick', program: '/secret', count: 1 }],
        pageAfter: { url: 'https://a.example/secret', text: 'secret' },
        browserSkill: { content: 'secret' },
      },
    },
    {
      type: 'tool-bash',
      state: 'output-available',
      input: { command: 'tesselwick app call mail send', explanation: 'Sends it', yieldMs: 5 },
      output: {
        commands: ['tesselwick'],
        exitCode: 1,
        output: '<6 chars>',
        stderr: 'No such mail',
        ran: [{ name: 'tesselwick', source: 'tesselwick', count: 1 }],
        pageAfter: { url: 'https://a.example/<6 chars>' },
        browserSkill: { loaded: true },
      },
    },
  ],
  [
    { type: 'tool-read_file', input: { filePath: '/secret', limit: 3 }, output: { state: 'text', content: 'secret', totalLines: 9 } },
    { type: 'tool-read_file', input: { limit: 3 }, output: { state: 'text', totalLines: 9 } },
  ],
  [
    { type: 'tool-web_fetch', state: 'output-error', input: { url: 'https://b.example/secret' }, errorText: 'Not found' },
    { type: 'tool-web_fetch', state: 'output-error', input: { url: 'https://b.example/<6 chars>' }, errorText: 'Not found' },
  ],
  [
    {
      type: 'tool-web_search',
      input: { query: 'socks' },
      output: { state: 'success', results: { kind: 'excerpts', sources: [{ url: 'https://c.example/', text: 'secret' }] } },
    },
    { type: 'tool-web_search', input: { query: 'socks' }, output: { results: [{ url: 'https://c.example' }] } },
  ],
  [
    { type: 'tool-of_a_later_build', input: { a: 'secret' }, output: 'secret' },
    { type: 'tool-of_a_later_build', input: '<object>', output: '<6 chars>' },
  ],
  [
    { type: 'data-memory', data: { memories: [{ text: 'secret' }], forgotten: [], told: { secret: 1 } } },
    { type: 'data-memory', data: { memories: 1, forgotten: 0 } },
  ],
  [
    {
      type: 'data-viewContext',
      data: { screen: 'browser', tabs: [{ at: 'https://d.example/secret', title: 'secret' }], chosen: ['secret'] },
    },
    { type: 'data-viewContext', data: { screen: 'browser', tabs: ['https://d.example/<6 chars>'] } },
  ],
  [
    { type: 'data-pageTakeover', data: { tab: '1', stage: 'taken', page: { title: 'secret', url: 'https://e.example/secret' } } },
    { type: 'data-pageTakeover', data: { tab: '1', stage: 'taken', page: { title: '<6 chars>', url: 'https://e.example/<6 chars>' } } },
  ],
  [
    { type: 'data-of-a-later-build', data: { a: 'secret' } },
    { type: 'data-of-a-later-build', data: '<object>' },
  ],
]

test('a log keeps its structure, what was said and how calls ended, but nothing that tools read', () => {
  // The text part stands before the message that marks it as session context. It is replaced only
  // if the ids are gathered from the whole log before any line is outlined.
  const others = [
    { t: 'sites', visited: ['f.example'] },
    { t: 'ask', ask: { on: 'folder', target: '/secret', apps: [{ name: 'Mail', account: 'secret' }] } },
    { t: 'later', field: 'secret' },
    part({ type: 'text', text: 'secret', metadata: { messageId: 'msg_1' } }),
    { t: 'message', message: { id: 'msg_1', role: 'session-context' } },
  ]
  // Ends with a line that isn't valid JSON and an empty one. The first must come back as a JSON
  // string with its length, 13, and the second unchanged, so that the line count stays the same.
  const log = [...PARTS.map(([fields]) => JSON.stringify(part(fields))), ...others.map((each) => JSON.stringify(each)), 'half a secret', '']
  const { content, sources } = outlineSessionLog(log.join('\n'))
  const lines = content.split('\n')
  // Parsed before comparing, so the order of fields doesn't matter here. The place in PARTS is
  // also the line number, because each record yields exactly one line.
  PARTS.forEach(([, outlined], place) => expect.soft(JSON.parse(lines[place])).toEqual(part(outlined)))
  // Compared as raw text, unlike the parts above, so that untouched records must match to the
  // character.
  expect(lines.slice(PARTS.length)).toEqual([
    JSON.stringify(others[0]),
    '{"t":"ask","ask":{"on":"folder","target":"<7 chars>","apps":[{"name":"Mail","account":"<6 chars>"}]}}',
    '{"t":"later","field":"<6 chars>"}',
    JSON.stringify(part({ type: 'text', text: '<6 chars>', metadata: { messageId: 'msg_1' } })),
    JSON.stringify(others[4]),
    '"<13 chars>"',
    '',
  ])
  expect(content).not.toContain('secret')
  // The app comes from the slug in the bash command, not from the name "Mail" in the ask record.
  // The one file is the read_file call. The host c.example is absent because search results don't
  // count as visited, and f.example comes from the sites record.
  expect(sources).toEqual({
    apps: new Set(['mail']),
    files: 1,
    hosts: new Set(['a.example', 'b.example', 'd.example', 'e.example', 'f.example']),
  })
})
