import os from 'node:os'
import type { Identity } from '@tesselwick/desktop/types/partitions.ts'

type Brand = { brand: string; version: string }

// A browser includes a made-up brand in its list of brands, in an order that changes with each version, so that sites don't rely on either.
// These are Chromium's characters, versions and orders, so that sites that compare them notice nothing.
const GREASY = [' ', '(', ':', '-', '.', '/', ')', ';', '=', '?', '_']
const GREASE_VERSIONS = ['8', '99', '24']
const ORDERS: Record<number, number[][]> = {
  2: [
    [0, 1],
    [1, 0],
  ],
  3: [
    [0, 1, 2],
    [0, 2, 1],
    [1, 0, 2],
    [1, 2, 0],
    [2, 0, 1],
    [2, 1, 0],
  ],
}

export function secChUaBrands(major: number, product?: Brand): Brand[] {
  const grease = `Not${GREASY[major % GREASY.length]}A${GREASY[(major + 1) % GREASY.length]}Brand`
  const version = GREASE_VERSIONS[major % GREASE_VERSIONS.length]
  return scatterBrands([{ brand: grease, version }, { brand: 'Chromium', version: String(major) }, ...(product ? [product] : [])], major)
}

export function scatterBrands(brands: Brand[], major: number): Brand[] {
  const orders = ORDERS[brands.length]
  if (!orders) return brands
  const order = orders[major % orders.length]
  return brands.map((_brand, place) => brands[order.indexOf(place)])
}

/** Removes the sign of a headless browser. */
const cleanUserAgent = (userAgent: string): string => userAgent.replace('HeadlessChrome/', 'Chrome/')

/** Another maker's browser that names itself next to Chrome. */
function productOf(userAgent: string) {
  const [, fullVersion, version] = /\bEdg\/((\d+)[\d.]*)/.exec(userAgent) ?? []
  return version ? { brand: 'Microsoft Edge', version, fullVersion } : undefined
}

const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', win32: 'Windows' }

type Computer = {
  arch: string
  /** The browser's full version, such as "156.0.8078.159". */
  chromeVersion: string
  platform: NodeJS.Platform
  /** The kernel's version, as Node.js reports it. */
  systemVersion: string
  /** Already cleaned by `cleanUserAgent`. */
  userAgent: string
}

/** The metadata for pages and client hints, without the sign of an embedded browser. */
export function userAgentMetadata({ arch, chromeVersion, platform, systemVersion, userAgent }: Computer): Identity['metadata'] {
  const [, major] = /\bChrome\/(\d+)/.exec(userAgent) ?? []
  if (!major) return undefined
  const product = productOf(userAgent)
  const brands = secChUaBrands(Number(major), product && { brand: product.brand, version: product.version })
  const fullVersionOf = ({ brand, version }: Brand) => {
    if (brand === product?.brand) return product.fullVersion
    return brand.startsWith('Not') ? `${version}.0.0.0` : chromeVersion
  }
  return {
    architecture: arch.startsWith('arm') ? 'arm' : 'x86',
    bitness: arch.includes('32') ? '32' : '64',
    brands,
    fullVersion: chromeVersion,
    fullVersionList: brands.map((one) => ({ brand: one.brand, version: fullVersionOf(one) })),
    mobile: false,
    model: '',
    platform: PLATFORMS[platform] ?? 'Linux',
    platformVersion: platformVersionOf(platform, systemVersion),
    wow64: false,
  }
}

/** The version as Chromium reports it: empty on Linux, and in a numbering of its own on Windows. */
function platformVersionOf(platform: NodeJS.Platform, systemVersion: string): string {
  const [major = 0, minor = 0, build = 0] = systemVersion.split('.').map(Number)
  if (platform === 'win32') return build >= 22_000 ? '15.0.0' : '10.0.0'
  if (platform === 'darwin') return `${major >= 25 ? major + 1 : major - 9}.${minor}.0`
  return ''
}

/** The person's system languages, preferred first. */
export function systemLanguages(listed = process.env.LANGUAGE ?? '', locale = navigator.language): string[] {
  return [...listed.split(':'), locale].flatMap((name) => {
    const [tag] = name.replaceAll('_', '-').split(/[.@]/)
    return /^[a-z]{2,3}(-[a-z\d]+)*$/i.test(tag) ? tag : []
  })
}

/** The languages as pages see them: each is followed by the same one without a region. */
export function preferredLanguages(...given: Parameters<typeof systemLanguages>): string[] {
  const tags = systemLanguages(...given)
  const bareOf = (tag: string) => tag.split('-', 1)[0]
  return [
    ...new Set(tags.flatMap((tag, at) => (tags.slice(at + 1).some((later) => bareOf(later) === bareOf(tag)) ? tag : [tag, bareOf(tag)]))),
  ]
}

export const thisComputer = (browser: { version: string; userAgent: string }): Computer => ({
  arch: process.arch,
  chromeVersion: browser.version.split('/').at(-1) ?? '',
  platform: process.platform,
  systemVersion: os.release(),
  userAgent: cleanUserAgent(browser.userAgent),
})
