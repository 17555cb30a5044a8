import { expect, test } from 'vitest'
import { preferredLanguages, scatterBrands, secChUaBrands, userAgentMetadata } from './user-agent.ts'

const namesOf = (brands: { brand: string; version: string }[]) => brands.map(({ brand, version }) => `${brand} ${version}`).join()

test('the list of browser brands is created and sorted like the browser of that version does', () => {
  const edge = { brand: 'Microsoft Edge', version: '1' }
  expect([156, 157].map((major) => namesOf(secChUaBrands(major)))).toEqual(['Not:A-Brand 8,Chromium 156', 'Chromium 157,Not-A.Brand 99'])
  expect([156, 159, 160].map((major) => namesOf(secChUaBrands(major, edge)))).toEqual([
    'Not:A-Brand 8,Chromium 156,Microsoft Edge 1',
    'Microsoft Edge 1,Not/A)Brand 8,Chromium 159',
    'Chromium 160,Microsoft Edge 1,Not)A;Brand 99',
  ])
  expect(scatterBrands([edge], 157)).toEqual([edge])
})

test('pages get the full version if there is one', () => {
  const computer = { arch: 'arm64', chromeVersion: '156.0.1.2', platform: 'darwin', systemVersion: '24.3.0' } as const
  const userAgent = 'Mozilla/5.0 Chrome/156.0.0.0 Safari/537.36 Edg/156.0.9.0'
  expect(userAgentMetadata({ ...computer, userAgent })).toMatchObject({
    architecture: 'arm',
    bitness: '64',
    platform: 'macOS',
    platformVersion: '15.3.0',
    fullVersionList: [
      { brand: 'Not:A-Brand', version: '8.0.0.0' },
      { brand: 'Chromium', version: '156.0.1.2' },
      { brand: 'Microsoft Edge', version: '156.0.9.0' },
    ],
  })
  expect(userAgentMetadata({ ...computer, userAgent: 'Memory/1.0' })).toBeUndefined()
})

test.each([
  ['', 'en-US', ['en-US', 'en']],
  ['de_CH:de_DE:fr', 'de-CH', ['de-CH', 'de-DE', 'fr', 'de']],
  ['C', 'pt-BR', ['pt-BR', 'pt']],
  ['sr_RS@latin', 'sr-RS', ['sr-RS', 'sr']],
])('for the languages "%s" and %s, pages get %j', (listed, locale, languages) => {
  expect(preferredLanguages(listed, locale)).toEqual(languages)
})
