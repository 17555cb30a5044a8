import type { OutsideSigner } from './signatures.ts'

// What a release for Windows is made with. Without a feed nothing updates, and without a publisher nothing passes for signed.

/** The folder of the releases, on the web or on a disk. */
export const VELOPACK_FEED = ''
/** A feed for trying updates out, in all builds but releases. */
export const TEST_UPDATE_FEED = process.env.TEST_UPDATE_FEED ?? ''
/** The names that the publisher's certificates carry. */
export const WINDOWS_PUBLISHER_NAMES: readonly string[] = []

/** Libraries that Microsoft lets others pass on, with its signature on them. */
export const MICROSOFT: OutsideSigner = {
  organisation: 'Microsoft Corporation',
  files: 'concrt140 d3dcompiler_47 dxcompiler dxil msvcp140 msvcp140_1 msvcp140_2 ucrtbase vccorlib140 vcruntime140 vcruntime140_1'
    .split(' ')
    .map((name) => `${name}.dll`),
}

/** The app's own class of files in the registry, and what it offers to open. */
export const WINDOWS_PROG_ID = 'Tesselwick.File'
export const WINDOWS_EXTENSIONS: readonly string[] = 'csv docx gif html jpeg jpg json md mp3 mp4 pdf png pptx svg tsv txt webp xlsx'.split(
  ' ',
)

export const BRIDGE_LOG_NAME = 'windows-velopack-move.log'
export const MOVE_FAILED_NAME = 'windows-velopack-move-failed'
export const MOVE_SCRIPT_NAME = 'windows-velopack-move.ps1'
