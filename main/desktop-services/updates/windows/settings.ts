import type { OutsideSigner } from './signatures.ts'

// Settings for Windows releases. Without a feed nothing updates, and without a publisher nothing counts as signed.

/** The folder with the releases, as a web address or a path. */
export const VELOPACK_FEED = ''
/** A feed for testing updates. Release builds ignore it. */
export const TEST_UPDATE_FEED = process.env.TEST_UPDATE_FEED ?? ''
/** The names in the publisher's certificates. */
export const WINDOWS_PUBLISHER_NAMES: readonly string[] = []

/** Libraries that Microsoft allows others to distribute, with its signature. */
export const MICROSOFT: OutsideSigner = {
  organisation: 'Microsoft Corporation',
  files: 'concrt140 d3dcompiler_47 dxcompiler dxil msvcp140 msvcp140_1 msvcp140_2 ucrtbase vccorlib140 vcruntime140 vcruntime140_1'
    .split(' ')
    .map((name) => `${name}.dll`),
}

/** The app's file type in the registry, and the files that it can open. */
export const WINDOWS_PROG_ID = 'Tesselwick.File'
export const WINDOWS_EXTENSIONS: readonly string[] = 'csv docx gif html jpeg jpg json md mp3 mp4 pdf png pptx svg tsv txt webp xlsx'.split(
  ' ',
)

export const BRIDGE_LOG_NAME = 'windows-velopack-move.log'
export const MOVE_FAILED_NAME = 'windows-velopack-move-failed'
export const MOVE_SCRIPT_NAME = 'windows-velopack-move.ps1'
