/*
 * Checks how a feed is read and followed: its settings, its release files, the cleanup of old
 * downloads and its redirects. The tests use real temporary folders and a local server instead of
 * mocks, so the file system and `fetch` take part.
 */
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test } from 'vitest'
import { removeInstalledDownloads } from '../old-downloads.ts'
import { fetchTrusted, readFeedSettings } from './feed-settings.ts'
import { releaseArtifactFor, parseRelease, releaseFileName } from './release-file.ts'

const newFolder = () => mkdtempSync(path.join(tmpdir(), 'feed-'))

test('a build’s feed address is only used if it is safe', () => {
  const folder = newFolder()
  // Overwrites the same settings file each time. The call without a file therefore has to come
  // before the first use of this helper.
  const read = (more: string) => {
    writeFileSync(path.join(folder, 'app-update.yml'), `provider: generic\n${more}`)
    return readFeedSettings(folder)
  }
  expect(readFeedSettings(folder)).toBeUndefined()
  expect(read('url: https://a.example/r')).toEqual({ url: 'https://a.example/r', channel: 'latest', cacheDirName: 'tesselwick-updater' })
  expect(() => read('url: http://a.example/r')).toThrow(/https only/)
  expect(() => read('url: https://a.example\nupdaterCacheDirName: ../../home')).toThrow(/updaterCacheDirName/)
})

test('a release is read as it was written, and each computer finds its own build in it', () => {
  // Each checksum is made from its file's name, so a mix-up between entries would show.
  const files = ['T-1.10.0-arm64-mac.zip', 'T-1.10.0-mac.zip', 'T-1.10.0.dmg'].map(
    (url) => `  - { url: ${url}, sha512: ${url}=, size: 12 }\n`,
  )
  const release = parseRelease(`version: 1.10.0\nfiles:\n${files.join('')}`)
  expect(release.files[0]).toEqual({ url: 'T-1.10.0-arm64-mac.zip', sha512: 'T-1.10.0-arm64-mac.zip=', size: 12 })
  // Two names end in `.zip`, so the processor decides: arm64 gets the name that contains it, and
  // x64 gets the one that doesn't. The `.dmg` is never a candidate.
  const found = ['arm64', 'x64'].map((arch) => releaseArtifactFor(release, '.zip', arch)?.url)
  expect([...found, releaseArtifactFor(release, '.deb', 'x64')]).toEqual(['T-1.10.0-arm64-mac.zip', 'T-1.10.0-mac.zip', undefined])
  // This is the older form with a single artifact at the top level. It has no size, so the result
  // has none either.
  expect(parseRelease('version: 2.0.0\npath: a.zip\nsha512: 1234').files).toEqual([{ url: 'a.zip', sha512: '1234' }])
  expect(() => parseRelease('version: "2"')).toThrow(/is no version/)
  expect([releaseFileName('beta', 'linux', 'arm64'), releaseFileName('latest', 'darwin', 'arm64')]).toEqual([
    'beta-linux-arm64.yml',
    'latest-mac.yml',
  ])
})

// A download goes once the running version has reached it: 2.0.0-beta.1 is removed under itself
// and under 2.0.0, but stays under 1.9.0. The version may stand in the record or only in the
// file's name. If neither gives one, or the record can't be parsed, the download stays.
test.each([
  [{ fileName: 'T-2.0.0-beta.1-universal.zip' }, '2.0.0-beta.1', false],
  [{ fileName: 'T-2.0.0-beta.1-universal.zip' }, '2.0.0', false],
  [{ fileName: 'T-2.0.0-beta.1-universal.zip' }, '1.9.0', true],
  [{ fileName: 'T-2.0.0-arm64-mac.zip' }, '2.0.0', false],
  [{ fileName: 't_2.0.0_amd64.deb', version: '2.0.0' }, '2.0.0', false],
  [{ fileName: 't.deb' }, '2.0.0', true],
  ['damaged', '2.0.0', true],
])('the download %o stays next to %s: %s', async (record, runningVersion, stays) => {
  const cacheRoot = newFolder()
  const pending = path.join(cacheRoot, 'cache/pending')
  mkdirSync(pending, { recursive: true })
  writeFileSync(path.join(pending, 'update-info.json'), typeof record === 'string' ? record : JSON.stringify(record))
  // The folder `missing` doesn't exist and comes first, which shows that it doesn't keep the next
  // one from being cleaned.
  await removeInstalledDownloads({ cacheRoot, cacheDirNames: ['missing', 'cache'], runningVersion, logger: silentLogger })
  expect(existsSync(pending)).toBe(stays)
})

test('a feed may have moved, but no redirect may be unencrypted', async () => {
  // A path without an entry in the table answers 200 with its own path as the body, so the text
  // shows where a request ended. `/round` leads to itself and is given up after the first request
  // and five redirects.
  const server = createServer(({ url }, response) => {
    const location = { '/moved': '/new', '/open': 'http://feed.example/new', '/round': '/round' }[url!]
    response.writeHead(location ? 302 : 200, location ? { location } : {}).end(url)
  })
  // Plain http is accepted only for this computer, so the redirect to `/new` passes just because
  // the server has this address. Port 0 lets the system choose a free one.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // Connections that `fetch` keeps alive would otherwise delay the server's end.
  onTestFinished(() => server.close().closeAllConnections())
  const ask = (name: string) => fetchTrusted(new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}/${name}`), {})
  expect(await (await ask('moved')).text()).toBe('/new')
  await expect(ask('open')).rejects.toThrow('https only')
  await expect(ask('round')).rejects.toThrow('without end')
})
