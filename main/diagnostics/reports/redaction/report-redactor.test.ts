import { expect, test } from 'vitest'
import { createReportRedactor, type KnownFacts } from './report-redactor.ts'

const FACTS: KnownFacts = {
  people: [{ email: 'nora.reed@example.com', name: 'Nora Réed' }, { email: 'info@example.com' }],
  login: 'nreed',
  home: '/home/nreed',
  computers: ['attic-box.local', 'MacBook Pro'],
  chatIds: ['2026-12-01-tax-return-k3x9', '2026-12-02-this-one-p1q2'],
  chatId: '2026-12-02-this-one-p1q2',
  secrets: ['tulip-garden/moon', 'test'],
  memories: [{ name: 'tea-habit', text: 'Drinks green tea at four\nand never coffee' }],
}
const KEY = 'sk-ant-api03-AbCdEfGhIjKl0123456789'

/** Texts that contain private data, with what a report shows instead. */
const TRIES: [written: string, leaves: string][] = [
  ["Nora Réed's notes, by nreed", "[name]'s notes, by [login]"],
  // Other Unicode forms.
  ['Nora Re\u0301ed', '[name]'],
  ['Ｎｏｒａ Ｒéｅｄ', '[name]'],
  ['No\u200bra Ré\u00aded', '[name]'],
  // Encoded for addresses, also twice.
  ['?q=Nora%20R%C3%A9ed&by=Nora+R%c3%a9ed', '?q=[name]&by=[name]'],
  ['%2Fhome%2Fnreed%2Fx', '~%2Fx'],
  ['a%2Fnreed', 'a%2F[login]'],
  ['a%252Fnr%2565ed', 'a%252F[login]'],
  ['sk%2Dant%2Dapi03%2DAbCdEfGhIjKl0123456789', '[secret removed]'],
  // Escaped for JSON, HTML and shells.
  [String.raw`{"by":"\u004eora R\u00E9ed"}`, '{"by":"[name]"}'],
  [String.raw`{\"at\":\"\/home\/nreed\/x\"}`, String.raw`{\"at\":\"~\/x\"}`],
  [String.raw`first\nnreed said`, String.raw`first\n[login] said`],
  [String.raw`C:\Users\nreed\x`, String.raw`C:\Users\[login]\x`],
  [String.raw`Nora\ R\303\251ed.txt`, '[name].txt'],
  ['&#78;ora R&#xe9;ed', '[name]'],
  // Only whole words, and paths at their boundaries.
  ['nreed_a nreeds nreed-b nreed.c', 'nreed_a nreeds nreed-b [login].c'],
  ['/home/nreed /home/nreed2 /home/nreed/x file:///home/nreed', '~ /home/nreed2 ~/x file://~'],
  ['projects/-home-nreed-taxes/x', 'projects/~-taxes/x'],
  // Addresses.
  ['NORA.Reed@Example.com, nora.reed, info@example.com', '[email], [email name], [email]'],
  ['info and xnora.reed@example.com', 'info and xnora.reed@example.com'],
  // Computers, chats and memories.
  ['attic-box and attic-box.local, a MacBook Pro', '[computer] and [computer], a MacBook Pro'],
  ['chats/2026-12-01-tax-return-k3x9/x and 2026-12-02-this-one-p1q2', 'chats/[other chat]/x and 2026-12-02-this-one-p1q2'],
  ['It says: Drinks green tea at four (tea-habit)', 'It says: <memory, 24 chars> ([memory 1])'],
  // Keys and passwords. The app knows some of them itself.
  ['a test: 401 for xtulip-garden/moonx', 'a test: 401 for x[secret removed]x'],
  [String.raw`tulip-garden%2Fmoon tulip-garden\/moon`, '[secret removed] [secret removed]'],
  [`my key is ${KEY}, keep it`, 'my key is [secret removed], keep it'],
  ['the password is hunter22!', 'the password is [secret removed]'],
  ['--password swordfish', '--password [secret removed]'],
  ['deploy --api-key a1b2c3d4e5 now', 'deploy --api-key [secret removed] now'],
  ['curl -u nreed:swordfish https://a.example', 'curl -u [login]:[secret removed] https://a.example'],
  ['{"password": "correct horse battery"}', '{"password": "[secret removed]"}'],
  ['> Cookie: sid=a1b2c3; theme=dark', '> Cookie: [secret removed]'],
  ['password=swordfish, and password: required', 'password=[secret removed], and password: required'],
  ['http://127.0.0.1:9000/AbCdEfGhIjKl0123456789/x', 'http://127.0.0.1:9000/[secret removed]/x'],
  ['It ends in sk-ant-api0…', 'It ends in [secret removed]…'],
  ['DB_PASS=swordfish, bypass=swordfish', 'DB_PASS=[secret removed], bypass=swordfish'],
  ["auth: { user: 'a', pass: 'swordfish' }", "auth: { user: 'a', pass: '[secret removed]' }"],
  ['<password>truelove</password>', '<password>[secret removed]'],
  ['**Password:** hunter22', '**Password:** [secret removed]'],
  ['| password | hunter22 |', '| password | [secret removed] |'],
  ['My password is swordfish. The password is wrong.', 'My password is [secret removed]. The password is wrong.'],
  ['the password for the router is hunter22', 'the password for the router is [secret removed]'],
  ['The password is: hunter22', 'The password is: [secret removed]'],
  ['Wi-Fi password – hunter22', 'Wi-Fi password – [secret removed]'],
  ['psk="swordfish"', 'psk="[secret removed]"'],
  ["define('DB_PASSWORD', 'swordfish');", "define('DB_PASSWORD', '[secret removed]');"],
  ["page.getByLabel('Password').fill('swordfish')", "page.getByLabel('Password').fill('[secret removed]')"],
  ["ALTER ROLE ann PASSWORD 'swordfish'", "ALTER ROLE ann PASSWORD '[secret removed]'"],
  ["CREATE USER ann IDENTIFIED BY 'swordfish'", "CREATE USER ann IDENTIFIED BY '[secret removed]'"],
  ['{"name":"password","type":"text"}', '{"name":"password","type":"text"}'],
  ['contraseña: Secreto12', 'contraseña: [secret removed]'],
  ['비밀번호: Secret12', '비밀번호: [secret removed]'],
  ['Kennwort: hunter22', 'Kennwort: [secret removed]'],
  ['my password is tulip river stone', 'my password is [secret removed]'],
  ['echo hunter22 | sudo -S ls', 'echo [secret removed] | sudo -S ls'],
  ['SECRET_KEY_BASE=Zx81kQpL0mNb73RtYuIoP2', 'SECRET_KEY_BASE=[secret removed]'],
  ['{"kty":"oct","k":"Zx81kQpL0mNb73RtYuIoP2"}', '{"kty":"oct","k":"[secret removed]"}'],
  ['https://a.example/ical/private-0a1b2c3d4e5f6071/x.ics', 'https://a.example/ical/private-[secret removed]/x.ics'],
  ['backup codes: 1234-5678 2345-6789', 'backup codes: [secret removed]'],
  ['mysql -u root -phunter22 shop', 'mysql -u root -p[secret removed] shop'],
  ['login ann password swordfish', 'login ann password [secret removed]'],
  ['STRIPE_KEY=Zx81kQpL0mNb73RtYuIoP2', 'STRIPE_KEY=[secret removed]'],
  ['{"name":"MAPS_KEY","value":"a1b2c3d4e5"}', '{"name":"MAPS_KEY","value":"[secret removed]"}'],
  ['https://a.example/in?code=4a0AbCdEfGh&x=1', 'https://a.example/in?code=[secret removed]&x=1'],
  ['https://a.example/reset/Zx81kQpL0mNb73RtYuIoP2', 'https://a.example/reset/[secret removed]'],
  ['https://Zx81kQpL0mNb73RtYuIoP2@git.example/x', 'https://[secret removed]@git.example/x'],
  ['postgres://ann:p/ss@word@db.example/x', 'postgres://ann:[secret removed]@db.example/x'],
  ['http://localhost:3000/@ann', 'http://localhost:3000/@ann'],
  ['Your verification code is 482913', 'Your verification code is [secret removed]'],
  [`seed phrase: ${'ability '.repeat(12)}`, 'seed phrase: [secret removed] '],
  ['sessionId: ses_01MAVWRVQC0E2QH8Z58WNQHEVP', 'sessionId: ses_01MAVWRVQC0E2QH8Z58WNQHEVP'],
]

test('no personal name and no key is sent, in any spelling', () => {
  const { deep, text } = createReportRedactor(FACTS)
  for (const [written, leaves] of TRIES) {
    const [{ content }] = createReportRedactor(FACTS).chatFiles([{ name: 'a.jsonl', content: words(written) }])
    expect.soft(content, `${written}, in a chat`).toBe(words(leaves))
    expect.soft(text(written), written).toBe(leaves)
    expect.soft(text(leaves), `${written}, again`).toBe(leaves)
    expect.soft(deep({ a: [{ [written]: 1 }, written] }), written).toEqual({ a: [{ [leaves]: 1 }, leaves] })
  }
  expect(deep({ apiKey: 'plain words', port: 8080 })).toEqual({ apiKey: '[secret removed]', port: 8080 })
  const fields = (value: string) => [
    { name: 'SMTP_PASS', value },
    { type: 'password', value },
  ]
  expect(deep(fields('plain'))).toEqual(fields('[secret removed]'))
  expect(deep({ name: 'Theme', value: 'Secret garden' })).toEqual({ name: 'Theme', value: 'Secret garden' })
})

test('an address in a log loses its whole query', () => {
  const { log } = createReportRedactor(FACTS)
  expect(log('GET https://a.example/x?of=Nora%20Réed&about=debts by nreed')).toBe('GET https://a.example/x by [login]')
})

test('a chat’s id, which contains its first words, reveals no name, no key and no deleted chat', () => {
  const idOf = (words: string) => `2026-12-02-${words}-p1q2r3`
  const sent = (words: string) => createReportRedactor({ ...FACTS, chatId: idOf(words) }).log(`${idOf(words)} ${idOf('my-debts')}`)
  expect(sent('book-a-tour')).toBe(`${idOf('book-a-tour')} [other chat]`)
  for (const words of ['for-nora-reed', 'by-nreed', 'my-key-is-sk-ant-api03', 'aizasya1234567890abcdef', 'password-hunter22'])
    expect(sent(words)).toBe('2026-12-02-p1q2r3 [other chat]')
})

test('if the home folder is the root of the disk, or close to it, other paths do not change', () => {
  const home = (folder: string) => createReportRedactor({ ...FACTS, home: folder, login: undefined }).text
  expect(home('/')('/etc/hosts and a/b')).toBe('/etc/hosts and a/b')
  expect(home('/root')('/root/x /rootfs/x /mnt/root/x /root')).toBe('~/x /rootfs/x /mnt/root/x ~')
  expect(home(String.raw`C:\Users\Nora R`)(String.raw`c:\users\nora r\x and C:/Users/Nora%20R/x`)).toBe(String.raw`~\x and ~/x`)
})

test('a login name that also occurs in placeholders or records breaks neither', () => {
  for (const login of ['name', 'chars', 'user', 'text', 'memory']) {
    const { chatFiles, text } = createReportRedactor({ ...FACTS, login })
    expect(text(text(`<12 chars> <memory, 3 chars> [name] of ${login}`))).toBe('<12 chars> <memory, 3 chars> [name] of [login]')
    const record = { t: 'part', part: { type: 'text', text: `by ${login}` } }
    const [{ content }] = chatFiles([{ name: 'a.jsonl', content: JSON.stringify(record) }])
    expect(JSON.parse(content)).toEqual({ t: 'part', part: { type: 'text', text: 'by [login]' } })
  }
})

const words = (text: string, messageId = 'msg_1') => JSON.stringify({ t: 'part', part: { type: 'text', text, metadata: { messageId } } })

test('a name or a key that is split across parts of a reply is not sent in pieces', () => {
  const { chatFiles } = createReportRedactor(FACTS)
  const log = [
    words('Ask Nora '),
    words(`Réed. Key: ${KEY.slice(0, 12)}`),
    words(KEY.slice(12)),
    words('Nora ', 'msg_2'),
    words('left', 'msg_3'),
  ]
  const [{ content }] = chatFiles([{ name: 'a.jsonl', content: log.join('\n') }])
  const texts = content.split('\n').map((line) => (JSON.parse(line) as { part: { text: string } }).part.text)
  expect(texts).toEqual(['Ask [name]', '[name]. Key: [secret removed]', '[secret removed]', 'Nora ', 'left'])
})

test('people named in a chat are removed everywhere in it, and its notes do not mention other chats and memories', () => {
  const { chatFiles, text } = createReportRedactor({ ...FACTS, memories: [] })
  const note = (type: string, data: unknown) => JSON.stringify({ t: 'part', part: { type, data } })
  const files = [
    { name: 'a.jsonl', content: [words('Otto Lind came by'), '{"t":"part","part":{"type":"te Otto Lind', ''].join('\n') },
    { name: 'b.json', content: JSON.stringify({ from: 'Otto Lind <otto.lind@example.org>' }, null, 4) },
    {
      name: 'c.jsonl',
      content: [
        note('data-memory', {
          memories: [{ name: 'cat-name', text: 'The cat is Miko', from: 'Pets' }],
          forgotten: ['x-y'],
          told: { 'cat-name': '1' },
        }),
        note('data-chatContext', {
          chats: [
            { id: FACTS.chatId, title: 'This one', latest: 'a', topics: ['b'] },
            { id: FACTS.chatIds[0], title: 'Tax', latest: 'So much', topics: ['money', 'debt'] },
          ],
        }),
        note('data-viewContext', { chat: { title: 'Tax' }, attached: [{ kind: 'chat', id: FACTS.chatId, title: 'This one' }] }),
      ].join('\n'),
    },
  ]
  const [log, whole, notes] = chatFiles(files).map(({ content }) => content)
  expect(log).toBe([words('[name] came by'), '{"t":"part","part":{"type":"te [name]', ''].join('\n'))
  expect(whole).toBe(JSON.stringify({ from: '[name] <[email]>' }, null, 4))
  expect(notes.split('\n').map((line) => (JSON.parse(line) as { part: { data: unknown } }).part.data)).toEqual([
    {
      memories: [{ name: '[memory 1]', text: '<memory, 15 chars>', from: '<chat title, 4 chars>' }],
      forgotten: ['[memory 2]'],
      told: { '[memory 1]': '1' },
    },
    {
      chats: [
        { id: FACTS.chatId, title: 'This one', latest: 'a', topics: ['b'] },
        { id: '[other chat]', title: '<other chat, 3 chars>', latest: '<message, 7 chars>', topics: ['[topic]', '[topic]'] },
      ],
    },
    { chat: { title: '<other chat, 3 chars>' }, attached: [{ kind: 'chat', id: FACTS.chatId, title: 'This one' }] },
  ])
  expect(text('otto.lind wrote that The cat is Miko')).toBe('[email name] wrote that <memory, 15 chars>')
})
