import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { folderPicture } from './pictures.ts'

const TIMEOUT_MS = 5000
/** The custom icon bit in the Finder's flags for a folder, and the offset of these flags. */
const HAS_CUSTOM_ICON = 0x0400
const FLAGS_AT = 8

/** Leaves a folder alone if it already has an icon, or if macOS doesn't give the app information about it. */
export async function applyMacFolderIcon(folder: string, { run }: { run: RunProgram }): Promise<void> {
  const told = await run('/usr/bin/xattr', ['-px', 'com.apple.FinderInfo', folder], { timeoutMs: TIMEOUT_MS })
  if (told.code !== 0 && !told.stderr.includes('No such xattr')) {
    if (told.timedOut || /Operation not permitted|Permission denied/.test(told.stderr)) return
    throw new Error(told.stderr.trim() || `xattr ended with ${told.code}`)
  }
  const facts = Buffer.from(told.code === 0 ? told.stdout.replace(/\s/g, '') : '', 'hex')
  if (facts.length >= FLAGS_AT + 2 && facts.readUInt16BE(FLAGS_AT) & HAS_CUSTOM_ICON) return

  const picture = Buffer.from(folderPicture('darwin')).toString('base64')
  const { code, stderr } = await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', SET_ICON_SCRIPT, folder, picture], {
    timeoutMs: TIMEOUT_MS,
  })
  if (code !== 0) throw new Error(stderr.trim() || `osascript ended with ${code}`)
}

const SET_ICON_SCRIPT = `function run([folder, picture]) {
  ObjC.import('AppKit')
  const image = $.NSImage.alloc.initWithData($.NSData.alloc.initWithBase64EncodedStringOptions(picture, 0))
  if (!$.NSWorkspace.sharedWorkspace.setIconForFileOptions(image, folder, 0)) throw new Error('The folder took no icon')
}`
