/*
 * Checks how the access in a manifest becomes lines for the person, and how those lines decide
 * which version may load. Manifests go through the real ManifestSchema, so the cases also pin what
 * parsing drops, fills in or refuses before accessOf sees it. The last test joins these parts in
 * chooseVersion.
 */
import { expect, test } from 'vitest'
import { ManifestSchema } from '../manifest.ts'
import { accessOf, coversOrigin, joinAccess, newAccessLines, permissionLines } from './access.ts'
import { chooseVersion } from './choose-version.ts'
import { compareExtensionVersions } from './version.ts'

/**
 * Parsing turns a missing list into an empty one, which accessOf needs in order to map the content
 * scripts.
 */
const manifestOf = (fields: object) => ManifestSchema.parse({ name: 'A', version: '1.0', manifest_version: 3, ...fields })
const versionOf = (version: string, fields: object) => ({ manifest: manifestOf({ version, ...fields }), path: `/${version}`, version })
const EVERY_SITE = 'Read and change what you see on every website'

test('a manifest asks for its hosts, the sites of its scripts and its permissions', () => {
  const manifest = manifestOf({
    host_permissions: ['https://a.test/*', 'https://a.test/*'],
    content_scripts: [{ matches: ['https://b.test/*', 'https://a.test/*'], js: ['b.js'] }, {}],
    permissions: ['tabs', 'storage'],
  })
  expect(accessOf(manifest)).toEqual({ origins: ['https://a.test/*', 'https://b.test/*'], permissions: ['tabs', 'storage'] })
})

test('an odd entry does not hide the other permissions in a manifest, and invalid lists are refused', () => {
  // Parsing drops 7 and null and reduces the object to its key; accessOf only removes duplicate
  // origins.
  const odd = manifestOf({ host_permissions: [7, '<all_urls>'], permissions: [{ usbDevices: [] }, null, 'history'], content_scripts: [] })
  expect(accessOf(odd)).toEqual({ origins: ['<all_urls>'], permissions: ['usbDevices', 'history'] })
  // A wrong type for a whole list fails the manifest. The version becomes part of a folder name in
  // addVersion, so '../1' must fail too.
  for (const fields of [
    { host_permissions: '<all_urls>' },
    { permissions: {} },
    { content_scripts: [{ matches: '<all_urls>' }] },
    { version: '../1' },
  ]) {
    expect(() => manifestOf(fields)).toThrow('Invalid')
  }
})

test('a person sees the sites first, each line once', () => {
  const read = (origins: string[], permissions: string[] = []) => permissionLines({ origins, permissions })
  expect(
    read(
      ['https://a.test/*', 'http://a.test/x', 'file:///*', '*://*.b.test/*'],
      ['storage', 'scripting', 'webNavigation', 'history', 'tabs'],
    ),
  ).toEqual([
    'Read and change what you see on a.test',
    'Read and change what you see on *.b.test',
    'Read and change your browsing history',
    'See which pages you visit',
  ])
  // One such pattern replaces all site lines, and proxy has the same text, so a single line
  // remains.
  for (const every of ['<all_urls>', '*://*/*', 'https://*/'])
    expect(read(['https://a.test/*', every, 'https://b.test/*'], ['proxy'])).toEqual([EVERY_SITE])
})

// For *.a.test the base is a.test, which covers itself and hosts ending in .a.test, so not
// aa.test. A fixed port stays part of the host, so *:8080 doesn't count as every site.
test.for([
  ['https://a.test/*', 'https://a.test/*', true],
  ['http://a.test/x', 'https://A.test/*', true],
  ['<all_urls>', 'https://a.test/*', true],
  ['*://*/*', '<all_urls>', true],
  ['*://*.a.test/*', '*://a.test/*', true],
  ['*://*.a.test/*', '*://*.b.a.test/*', true],
  ['*://*.a.test/*', '*://aa.test/*', false],
  ['*://a.test/*', '*://*.a.test/*', false],
  ['*://a.test/*', '<all_urls>', false],
  ['*://a.test/*', 'file:///*', false],
  ['*://*:8080/*', '*://a.test/*', false],
] as const)('%s covers %s: %s', ([granted, asked, covers]) => {
  expect(coversOrigin(granted, asked)).toBe(covers)
})

test('versions are compared part by part', () => {
  expect(['1.9', '2', '1.10', '1.9.0.1', '1'].toSorted(compareExtensionVersions)).toEqual(['1', '1.9', '1.9.0.1', '1.10', '2'])
  expect(compareExtensionVersions('2', '2.0.0')).toBe(0)
})

test('the newest version without new permissions may run, and a newer one waits, with the permissions that it adds', () => {
  const agreed = { origins: ['https://a.test/*'], permissions: ['storage'] }
  const older = versionOf('1.0', { host_permissions: ['https://a.test/*'] })
  // The alarms permission is new but has no line, so nothing needs agreement and this version may
  // run.
  const quiet = versionOf('1.1', { host_permissions: ['https://a.test/*'], permissions: ['alarms'] })
  const asking = versionOf('1.2', { host_permissions: ['https://a.test/*', 'https://b.test/*'], permissions: ['tabs'] })
  const lines = ['Read and change what you see on b.test', 'See which pages you visit']
  expect(chooseVersion([asking, quiet, older], agreed)).toEqual({ loadable: quiet, awaiting: { version: asking, lines } })
  expect(chooseVersion([quiet, older], agreed)).toEqual({ loadable: quiet, awaiting: null })
  expect(chooseVersion([asking], agreed)).toEqual({ loadable: null, awaiting: { version: asking, lines } })
  expect(chooseVersion([], agreed)).toEqual({ loadable: null, awaiting: null })
  // Once the access agreed to is joined with the access asked for, no line is left to ask about.
  expect(newAccessLines(joinAccess(agreed, accessOf(asking.manifest)), accessOf(asking.manifest))).toEqual([])
})
