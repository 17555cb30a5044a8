/*
 * Asks macOS which programs open a file or URL and draws their icons, using JavaScript that
 * `osascript` runs. Each method of the result starts one script, passes the input as arguments and
 * checks the printed JSON against a schema. Icons travel in that JSON as base64, and
 * `storeFileOpenIcon` turns them into what callers receive. The list of candidates comes without
 * icons; `icons` draws them in one run for the paths it is given.
 */
import { z } from 'zod'
import { HELPER, printedJson, storeFileOpenIcon } from './helper-output.ts'
import { SystemCandidateSchema, type SystemCandidate } from './system-candidate.ts'
import type { AssociatedProgram, SystemPrograms, SystemProgramsServices } from './system-programs.ts'

type Services = Pick<SystemProgramsServices, 'run' | 'storeIcon'>

const ICON_SIZE = '128'
const MAX_ANSWER_BYTES = 4 * 1024 * 1024
/**
 * One run returns the icons of all requested programs, and base64 makes each a third larger than
 * its PNG, so this answer may be much longer than the others.
 */
const MAX_ICONS_BYTES = 32 * 1024 * 1024

// The scripts take their input as arguments and print JSON.

/** Shared by all scripts: draws the icon of a file or program as a base64 PNG, and turns an argument into a URL. */
const DARWIN_RENDER_ICON_FN = `ObjC.import('AppKit')
const workspace = $.NSWorkspace.sharedWorkspace
function renderIcon(path, size) {
  const bitmap = $.NSBitmapImageRep.alloc.initWithBitmapDataPlanesPixelsWidePixelsHighBitsPerSampleSamplesPerPixelHasAlphaIsPlanarColorSpaceNameBytesPerRowBitsPerPixel(
    null, size, size, 8, 4, true, false, $.NSDeviceRGBColorSpace, 0, 0)
  $.NSGraphicsContext.saveGraphicsState
  $.NSGraphicsContext.setCurrentContext($.NSGraphicsContext.graphicsContextWithBitmapImageRep(bitmap))
  const sourceOver = 2, png = 4
  workspace.iconForFile(path).drawInRectFromRectOperationFraction($.NSMakeRect(0, 0, size, size), $.NSMakeRect(0, 0, 0, 0), sourceOver, 1)
  $.NSGraphicsContext.restoreGraphicsState
  return bitmap.representationUsingTypeProperties(png, $.NSDictionary.dictionary).base64EncodedStringWithOptions(0).js
}
const urlOf = (target) => /^[a-z][a-z\\d+.-]*:/i.test(target) ? $.NSURL.URLWithString(target) : $.NSURL.fileURLWithPath(target)
const nameOf = (url) => $.NSFileManager.defaultManager.displayNameAtPath(url.path).js
const idOf = (url) => ObjC.unwrap($.NSBundle.bundleWithURL(url).bundleIdentifier) || ''
`
/**
 * An empty `appName` means that no program was found. The name and id are set before the icon is
 * drawn, so if drawing throws, the answer still names the program.
 */
const DARWIN_RESOLVE_SCRIPT = `${DARWIN_RENDER_ICON_FN}
function run([target, size]) {
  const answer = { appName: '', bundleId: '', iconBase64: '' }
  try {
    const app = workspace.URLForApplicationToOpenURL(urlOf(target))
    if (!app.isNil()) {
      answer.appName = nameOf(app)
      answer.bundleId = idOf(app)
      answer.iconBase64 = renderIcon(app.path, Number(size) || 128)
    }
  } catch {}
  return JSON.stringify(answer)
}`
/**
 * The default is recognised by its path and not its id, since several installed copies can share
 * an id and macOS opens only one of them. The list is a native array, so it is copied by index
 * before `map` can be used.
 */
const DARWIN_CANDIDATES_SCRIPT = `${DARWIN_RENDER_ICON_FN}
function run([target]) {
  const url = urlOf(target)
  const chosen = workspace.URLForApplicationToOpenURL(url)
  const apps = workspace.URLsForApplicationsToOpenURL(url)
  const all = Array.from({ length: Number(apps.count) }, (_, index) => apps.objectAtIndex(index))
  return JSON.stringify({ apps: all.map((app) => ({
    appName: nameOf(app), appPath: app.path.js, bundleId: idOf(app), isDefault: !chosen.isNil() && chosen.path.js === app.path.js,
  })) })
}`
/**
 * Each icon has its own `try`: a program that can't be drawn gets an empty string, and the others
 * keep their icons.
 */
const DARWIN_ICONS_SCRIPT = `${DARWIN_RENDER_ICON_FN}
function run([size, ...paths]) {
  const iconOf = (appPath) => { try { return renderIcon(appPath, Number(size) || 128) } catch { return '' } }
  return JSON.stringify({ icons: paths.map((appPath) => ({ appPath, iconBase64: iconOf(appPath) })) })
}`
const DARWIN_BUNDLE_ICON_SCRIPT = `${DARWIN_RENDER_ICON_FN}
function run([bundleId, size]) {
  const app = workspace.URLForApplicationWithBundleIdentifier(bundleId)
  return JSON.stringify({ iconBase64: app.isNil() ? '' : renderIcon(app.path, Number(size) || 128) })
}`

const TargetSchema = z.object({ appName: z.string(), bundleId: z.string(), iconBase64: z.string() })
const CandidatesSchema = z.object({ apps: z.array(SystemCandidateSchema) })
const IconsSchema = z.object({ icons: z.array(z.object({ appPath: z.string(), iconBase64: z.string() })) })
const BundleIconSchema = z.object({ iconBase64: z.string() })

const withoutApp = (name: string) => name.replace(/\.app$/, '')
/**
 * osascript hands everything after the script's text to its `run` function as an array. The input
 * never becomes part of the code, so quotes or backslashes in a path need no escaping.
 */
const script = ({ run }: Services, text: string, given: readonly string[], maxOutputBytes = MAX_ANSWER_BYTES) =>
  run('osascript', ['-l', 'JavaScript', '-e', text, ...given], { ...HELPER, maxOutputBytes })

export const createDarwinPrograms = (services: Services): SystemPrograms => ({
  associated: (opened) => resolveDarwinTarget('scheme' in opened ? `${opened.scheme}://` : opened.path, services),
  candidates: (path) => enumerateDarwinCandidates(path, services),
  icons: (paths) => renderDarwinIcons(paths, services),
  async bundleIcon(bundleId) {
    const { iconBase64 } = printedJson(await script(services, DARWIN_BUNDLE_ICON_SCRIPT, [bundleId, ICON_SIZE]), BundleIconSchema)
    return storeFileOpenIcon(iconBase64, services)
  },
})

/** The program that opens a path, or a URL given by its scheme. */
async function resolveDarwinTarget(target: string, services: Services): Promise<AssociatedProgram | null> {
  const { appName, bundleId, iconBase64 } = printedJson(await script(services, DARWIN_RESOLVE_SCRIPT, [target, ICON_SIZE]), TargetSchema)
  return appName ? { appName: withoutApp(appName), bundleId, iconUrl: await storeFileOpenIcon(iconBase64, services) } : null
}

/** Lists each program once, even if several copies of it are installed. */
async function enumerateDarwinCandidates(path: string, services: Services): Promise<SystemCandidate[]> {
  const { apps } = printedJson(await script(services, DARWIN_CANDIDATES_SCRIPT, [path]), CandidatesSchema)
  // Programs without a bundle id are grouped by path, otherwise they would all count as copies of
  // one program.
  const copies = Map.groupBy(apps, ({ appPath, bundleId }) => bundleId || appPath)
  // The copy that macOS would open wins, or else the first one listed. If the second of two copies
  // is the default, keeping the first would lose the default mark. Groups stay in the order in
  // which their first copy appeared.
  return Array.from(copies.values(), (same) => same.find(({ isDefault }) => isDefault) ?? same[0]).map((app) => ({
    ...app,
    appName: withoutApp(app.appName),
  }))
}

async function renderDarwinIcons(paths: readonly string[], services: Services): Promise<Record<string, string | null>> {
  const { icons } = printedJson(await script(services, DARWIN_ICONS_SCRIPT, [ICON_SIZE, ...paths], MAX_ICONS_BYTES), IconsSchema)
  const stored = icons.map(async ({ appPath, iconBase64 }) => [appPath, await storeFileOpenIcon(iconBase64, services)] as const)
  // The icons are stored side by side, and the result is keyed by path, so callers needn't rely on
  // the order. If storing one of them rejects, the whole call rejects.
  return Object.fromEntries(await Promise.all(stored))
}
