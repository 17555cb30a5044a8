/*
 * Runs signed packages, built in memory by the fixture, through the whole path: asking the store,
 * downloading, verifying and unpacking to a temporary folder. Most refusal tests break one thing
 * and leave the rest valid, because the checks run in a fixed order and an earlier one would
 * otherwise answer first. The fixture's own store key is passed to `verifyPackage` and
 * `createWebStore`, since the test can't sign with the real one. No test touches the network:
 * `fetch` is replaced by a map of answers.
 */
import { generateKeyPairSync } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { derOf, developer, field, idOf, makePackage, namedAs, packageOf, store, storeKey, type Making } from './signed-package.fixture.ts'
import { readFields } from './verify-package.ts'
import { unpackPackage } from './unpack-package.ts'
import { verifyPackage } from './verify-package.ts'
import { createWebStore, parseStoreAnswer } from './web-store.ts'

/**
 * `JSON.parse` would fail on both the byte order mark and the comment, so the manifest has to go
 * through the more tolerant `parseManifest`. The old `key` stands before `later` to show that it
 * is replaced in its place.
 */
const MANIFEST = '\uFEFF{ "name": "A", /* ours */ "version": "1.0", "manifest_version": 3, "key": "old", "later": [1] }'

/**
 * The returned folder doesn't exist yet. Its parent is the temporary one, so a file that escaped
 * by one level would land where it can be found and is removed after the test.
 */
function newFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), 'extension-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return path.join(folder, 'unpacked')
}

test('a package from the store is checked and unpacked, with its developer’s key in the manifest', async () => {
  const { bytes, named } = await makePackage({ files: { 'manifest.json': MANIFEST, 'empty/': '', 'js/main.js': 'run()' } })
  const checked = await verifyPackage(bytes, named, storeKey)
  expect(Buffer.from(checked.key)).toEqual(derOf(developer))
  const folder = newFolder()
  await unpackPackage(checked, folder)
  expect(readFileSync(path.join(folder, 'js/main.js'), 'utf8')).toBe('run()')
  expect(existsSync(path.join(folder, 'empty'))).toBe(true)
  expect(readFileSync(path.join(folder, 'manifest.json'), 'utf8')).toBe(
    JSON.stringify({ name: 'A', version: '1.0', manifest_version: 3, key: derOf(developer).toString('base64'), later: [1] }, null, 2),
  )
  // Without the third argument the real store's key hash applies, and the same package fails
  // although its signatures hold.
  await expect(verifyPackage(bytes, named)).rejects.toThrow('not signed by the Chrome Web Store')
})

/**
 * Valid signers that are neither the developer nor the store. `verifyPackage` accepts EC keys but
 * refuses Ed25519 ones.
 */
const third = generateKeyPairSync('ec', { namedCurve: 'prime256v1' })
const edwards = generateKeyPairSync('ed25519')

// The third value is the expected refusal, and undefined means that the package passes. With no
// signers at all, the developer's absence is reported, because it is checked before the store's.
test.for<[string, Partial<Making>, string | undefined]>([
  ['a third proof that holds', { signers: [store, third, developer] }, undefined],
  [
    'one proof among several that does not hold',
    { signers: [developer, third, store], spoil: third },
    "the package's signature does not hold",
  ],
  ['the developer alone', { signers: [developer] }, 'the package is not signed by the Chrome Web Store'],
  ['the store alone', { signers: [store] }, "the package is not signed by the extension's developer"],
  ['nobody', { signers: [] }, "the package is not signed by the extension's developer"],
  ['another id than the one asked for', { idBytes: Buffer.alloc(16) }, "the package is another extension's"],
  ['an id of 15 bytes', { idBytes: Buffer.alloc(15) }, "the package's header is malformed"],
])('a package signed by %s', async ([, making, refusal]) => {
  const { bytes, named } = await makePackage({ files: { 'manifest.json': MANIFEST }, ...making })
  // Turns success into a boolean and failure into the error's text, so that one comparison serves
  // both kinds of row.
  const outcome = verifyPackage(bytes, named, storeKey).then(({ key }) => Buffer.from(key).equals(derOf(developer)), String)
  expect(await outcome).toEqual(refusal ? `Error: ${refusal}` : true)
})

const nothing = new Uint8Array()
/**
 * Well-formed as a proof, but its key bytes are not DER, so the key can't be read and the
 * signature counts as not holding.
 */
const keyless = field(2, Buffer.concat([field(1, Buffer.from('no key')), field(2, Buffer.from('x'))]))
/**
 * The key can be read here, but its kind is refused before the signature is tried.
 */
const otherKind = field(3, Buffer.concat([field(1, derOf(edwards)), field(2, Buffer.alloc(64))]))
/**
 * Signed data that is present but empty, so that the lookup of the id inside it finds nothing.
 */
const signedData = field(10_000, nothing)

// The rows follow the order of the checks. For the field past the end, 11 bytes are cut to 5: the
// length still says 9, but only 3 bytes follow. The endless number has its continuation bit set in
// every byte, so reading gives up after five.
test.for<[string, Uint8Array<ArrayBuffer>, string]>([
  ['is too short', new Uint8Array(Buffer.from('Cr24')), 'the package is not a CRX3 file'],
  ['has format 2', packageOf(nothing, nothing, { format: 2 }), 'the package is not a CRX3 file'],
  ['has a header past its end', packageOf(nothing, nothing, { headerLength: 1 }), "the package's header is malformed"],
  ['has a field of another kind', packageOf(field(2, nothing, 0), nothing), "the package's header is malformed"],
  ['has a field past the end', packageOf(field(2, Buffer.alloc(9)).subarray(0, 5), nothing), "the package's header is malformed"],
  ['has an endless number', packageOf(Buffer.alloc(8, 0xff), nothing), "the package's header is malformed"],
  ['tells no id', packageOf(signedData, nothing), "the package's header is malformed"],
])('a file that %s is refused', async ([, bytes, refusal]) => {
  // The hash is taken from the broken bytes themselves. Otherwise the hash check would refuse them
  // first, as the second expectation shows.
  await expect(verifyPackage(bytes, namedAs(bytes, idOf(developer)), storeKey)).rejects.toThrow(refusal)
  const other = { ...namedAs(bytes, idOf(developer)), sha256: '00' }
  await expect(verifyPackage(bytes, other, storeKey)).rejects.toThrow('the package is not the one the store named')
})

test.for([
  ['what is no key', keyless],
  ['a key of another kind', otherKind],
])('a package that is signed with %s is refused', async ([, proof]) => {
  // Sixteen zero bytes are written as 32 times `a`, so the id check passes and the proof is
  // reached.
  const id = Buffer.alloc(16)
  const bytes = packageOf(Buffer.concat([proof as Buffer, field(10_000, field(1, id))]), nothing)
  await expect(verifyPackage(bytes, namedAs(bytes, 'a'.repeat(32)), storeKey)).rejects.toThrow("the package's signature does not hold")
})

test('fields keep their order, and numbers of five bytes are read completely', () => {
  // The largest field number in protobuf. Its tag is (2 ** 29 - 1) * 8 + 2 = 4294967290, which
  // takes five bytes and would turn negative in signed 32-bit arithmetic.
  const large = 2 ** 29 - 1
  const [first, second] = [Buffer.from('a'), Buffer.from('b')]
  expect(readFields(Buffer.concat([field(large, first), field(1, nothing), field(large, second)])).get(large)).toEqual([first, second])
})

test.for(['../outside.js', '/outside.js', 'js/../../outside.js', '..'])('a file at %s stops the unpacking', async (name) => {
  // The bad name comes before the manifest, so the unpacking stops before it has written a file.
  const { bytes, named } = await makePackage({ files: { [name]: 'x', 'manifest.json': MANIFEST } })
  const folder = newFolder()
  // Verifying says nothing about names in the archive: this package is properly signed and passes,
  // so the refusal must come from the unpacking.
  const checked = await verifyPackage(bytes, named, storeKey)
  await expect(unpackPackage(checked, folder)).rejects.toThrow('the package names a file outside its folder')
  expect(existsSync(path.join(folder, '../outside.js'))).toBe(false)
})

// The first two are valid JSON but not objects, so they get past the parser and fail at the
// schema.
test.for([
  ['[]', 'expected record'],
  ['null', 'expected record'],
  ['{ "name": }', 'The file is not JSON'],
  ['', 'The file is not JSON'],
] as const)('a manifest of %j is refused', async ([manifest, reason]) => {
  const { bytes, named } = await makePackage({ files: { 'manifest.json': manifest } })
  await expect(unpackPackage(await verifyPackage(bytes, named, storeKey), newFolder())).rejects.toThrow(reason)
})

/**
 * The store's update entry for one extension. The download address is `name` resolved against a
 * codebase.
 */
const update = (codebases: string[], name = 'a.crx') => ({
  manifest: { version: '1.2', packages: { package: [{ name, hash_sha256: 'aa' }] } },
  urls: { url: codebases.map((codebase) => ({ codebase })) },
})

test('the store is asked about all extensions at once, and its packages are downloaded and checked', async () => {
  const { bytes, named } = await makePackage({ files: { 'manifest.json': MANIFEST } })
  const asked: { url: string; body: unknown }[] = []
  const answers = new Map<string, string | Uint8Array<ArrayBuffer>>([
    [
      'https://update.googleapis.com/service/update2/json',
      `)]}'\n${JSON.stringify({
        response: {
          app: [
            { appid: 'none', updatecheck: { status: 'noupdate' } },
            { appid: named.id, updatecheck: update(['http://store.test/', 'https://store.test/x/']) },
          ],
        },
      })}`,
    ],
    [named.url, bytes],
  ])
  const webStore = createWebStore({
    browserVersion: () => '156.0.1.2',
    storeKey,
    // An address that is missing from `answers` gets a 404, which the last expectations rely on.
    fetch: async (url, init) => {
      const address = url instanceof Request ? url.url : url.toString()
      asked.push({ url: address, body: typeof init?.body === 'string' && JSON.parse(init.body) })
      const answer = answers.get(address)
      return new Response(answer, { status: answer ? 200 : 404 })
    },
  })
  // An empty list must not cause a request, so the first entry in `asked` below belongs to the
  // next call.
  expect(await webStore.fetchStorePackages([])).toEqual([])
  expect(asked).toEqual([])
  // The `http` codebase is passed over for the `https` one, and `a.crx` resolves against it. The
  // hash `aa` is only handed on here; it would be compared on download.
  expect(await webStore.fetchStorePackages(['none', named.id])).toEqual([
    { id: named.id, sha256: 'aa', url: 'https://store.test/x/a.crx', version: '1.2' },
  ])
  // A partial match, since `os` depends on the computer and the request and session ids are
  // random.
  expect(asked[0]?.body).toMatchObject({
    request: {
      '@updater': 'chromecrx',
      acceptformat: 'crx3',
      app: [
        { appid: 'none', updatecheck: {} },
        { appid: named.id, updatecheck: {} },
      ],
      prodversion: '156.0.1.2',
      protocol: '3.1',
    },
  })
  expect((await webStore.downloadStorePackage(named)).archive.length).toBeGreaterThan(0)
  await expect(webStore.downloadStorePackage({ ...named, url: 'https://store.test/gone' })).rejects.toThrow(
    "the store's package answered 404",
  )
  answers.clear()
  await expect(webStore.fetchStorePackages(['a'])).rejects.toThrow("the store's update service answered 404")
})

test('an extension without a package or a safe address in the store is left out', () => {
  // `elsewhere` has an `https` codebase, but its name is a complete `http` address that replaces
  // it, so the resolved address has to be checked too.
  const app = [
    { appid: 'unknown', status: 'error-unknownApplication' },
    { appid: 'plain', updatecheck: update(['http://store.test/']) },
    { appid: 'elsewhere', updatecheck: update(['https://store.test/'], 'http://other.test/a.crx') },
    { appid: 'empty', updatecheck: { ...update(['https://store.test/']), manifest: { version: '1', packages: { package: [] } } } },
  ]
  expect(parseStoreAnswer(JSON.stringify({ response: { app } }))).toEqual([])
  expect(() => parseStoreAnswer('{"response":{}}')).toThrow('expected array')
  expect(() => parseStoreAnswer('<html>')).toThrow('not valid JSON')
})
