import { readFileSync } from 'node:fs'
import path from 'node:path'
import { growthOf, LINEAR_GROWTH } from './growth.fixture.ts'
import { expect, test } from 'vitest'
import { findSecrets, isPlaceholder, redactSecrets, SECRET_MARKER } from './secrets.ts'

// Assembled here, so that no scanner reports this file as a leak.
const made = (start: string, length = 40) => start + 'a1B2c3D4e5'.repeat(10).slice(0, length)

test.each([
  ['Anthropic key', made('sk-ant-' + 'api03-'), ''],
  ['OpenAI key', made('sk-' + 'proj-'), ''],
  ['GitHub token', made('ghp' + '_', 36), ''],
  ['AWS access key', 'AKIA' + 'Z7Q2M4N6P8R1S3T5', ''],
  ['Perplexity key', made('pplx-'), ''],
  ['Google refresh token', made('1/' + '/0'), ''],
  ['Mailgun key', 'key-' + '0a1b2c3d'.repeat(4), ''],
  ['signed token', ['eyJhbGciOiJIUzI1', 'eyJzdWIiOiIxMjM0', 'c2lnbmF0dXJl'].join('.'), ''],
  ['sign-in header', made('', 20), 'authorization: bearer '],
  ['password in an address', 'hunter2', 'postgres://ann:'],
  ['password', 'k9$Xv72Lq0pRt', 'Password: '],
  ['key or token', made('', 24), '"client_secret": "'],
  ['key or token', made('', 24), 'Incorrect API key provided: '],
])('finds a %s and removes it completely', (label, secret, before) => {
  const text = `see ${before}${secret}@host" for more`
  const [finding] = findSecrets(text)
  expect(finding.label).toBe(label)
  expect(text.slice(finding.start).startsWith(secret)).toBe(true)
  expect(redactSecrets(text)).not.toContain(secret)
  expect(redactSecrets(redactSecrets(text))).toBe(redactSecrets(text))
})

const linesOf = (name: string) =>
  readFileSync(path.join(import.meta.dirname, name), 'utf8')
    .trimEnd()
    .split('\n')

test('a key is found however a command receives it, and plain commands contain none', () => {
  const secret = made('', 24)
  const given = linesOf('commands-with-keys.txt').map((line) => line.replace('…', secret))
  expect(given.filter((line) => redactSecrets(line).includes(secret.slice(0, 8)))).toEqual([])
  // In a chat's record, a command is part of a JSON string.
  expect(given.filter((line) => redactSecrets(JSON.stringify({ command: line })).includes(secret.slice(0, 8)))).toEqual([])
  expect(redactSecrets('docker login -u ann -p Kx7!vq$2,Lp9 host')).toBe(`docker login -u ann -p ${SECRET_MARKER} host`)
  expect(linesOf('commands-without-keys.txt').filter((line) => findSecrets(line).length > 0)).toEqual([])
})

test('a private key is removed completely, even if its end was cut off', () => {
  const begin = '-----BEGIN RSA ' + 'PRIVATE KEY-----'
  const end = '-----END RSA ' + 'PRIVATE KEY-----'
  expect(redactSecrets(`a ${begin}\nMIIE\n${end} b`)).toBe(`a ${SECRET_MARKER} b`)
  expect(redactSecrets(`a ${begin}\nMIIE`)).toBe(`a ${SECRET_MARKER}`)
})

test.each([0, 1, 2])('a secret is found in JSON inside %s more levels of JSON', (times) => {
  let text = JSON.stringify({ access_token: made('', 24), password: 'k9\\$Xv72Lq0pRt', user: 'ann' })
  for (let time = 0; time < times; time++) text = JSON.stringify({ body: text })
  const redacted = redactSecrets(text)
  expect(redacted).not.toMatch(/a1B2|Xv72/)
  expect(redacted.split(SECRET_MARKER)).toHaveLength(3)
  expect(redacted).toContain('ann')
})

test('if two matches overlap, the first is named, and nothing of the second stays readable', () => {
  const token = made('ghp' + '_', 36)
  const text = `token=abc.${token}#tail9`
  expect(findSecrets(text)).toHaveLength(1)
  expect(redactSecrets(text)).toBe(`token=${SECRET_MARKER}`)
})

test.each([
  '${DB_PASSWORD}',
  '{{ password }}',
  '$PASSWORD',
  '%PASSWORD%',
  '$(pass show db)',
  'Password',
  'xxxx',
  '****',
  '0000',
  '${USER}:${PASS}',
])('%s is a placeholder for a value', (value) => expect(isPlaceholder(value)).toBe(true))

test.each(['k9$Xv72Lq0pRt', 'hunter2', 'ab{c}d9', 'xx'])('%s is a value', (value) => expect(isPlaceholder(value)).toBe(false))

test('ordinary words about secrets are not secrets', () => {
  for (const text of [
    'The password: required, at least 8 characters',
    'Set password=${DB_PASSWORD} and api_key=$API_KEY first',
    'An API key is made in 2026 under settings/api-keys, the access token is too',
    'tokens: 12000, risk-averse-investors-of-2024-and-later',
    'Basic understanding1 of https://example.com/a:b',
  ])
    expect(findSecrets(text)).toEqual([])
})

test('texts are read in linear time', async () => {
  for (const piece of [
    'password: ',
    'a://',
    'sk-',
    'eyJabcdefgh.',
    '-----BEGIN PRIVATE KEY-----',
    'token=x',
    'api key is a ',
    'pwd=\\\\\\',
    'token\\\\',
    `${'x'.repeat(99)} secret `,
    'a_key ',
    'docker login ',
    'bundle config a ',
    'rtmp://a/',
  ])
    expect(await growthOf((size) => redactSecrets(piece.repeat(size / piece.length)))).toBeLessThan(LINEAR_GROWTH)
})
