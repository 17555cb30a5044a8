/** The differences between systems in names, keys and habits. The app behaves like each system's own file manager. */
export type OperatingSystem = 'mac' | 'windows' | 'linux'

/** A key that is pressed with the command key (Cmd on macOS, Ctrl elsewhere). */
export type HeldChord = { key: string; alt: boolean; shift: boolean }

type OsConventions = {
  /** The event property that is true while the command key is held. */
  commandKey: 'metaKey' | 'ctrlKey'
  /** Written between the keys of a shortcut in text. */
  keyJoiner: string
  deleteKey: string
  /** Used after "the": "Moved 2 items to the Trash". */
  trash: string
  /** Used at the end of a sentence: "You can put it back from there in Finder." */
  inFileManager: string
  /** As written within a sentence. */
  thisComputer: string
  /** The name of the place that contains the computer's disks. */
  computer: string
  fileManager: string
  showInFileManager: string
  files: {
    renameKey: string
    trashKey: { withCommandKey: boolean }
    trashChord?: HeldChord
    cutKey?: HeldChord
    moveHereKey?: HeldChord
    copyPathKey?: HeldChord
    duplicateKey?: HeldChord
    hiddenFilesKey?: HeldChord
    /** The key for the parent folder. This is an accelerator, since not every system uses the command key for it. */
    parentKey: string
    /** Whether the keyboard extends and starts selections as in the Finder. */
    macSelection: boolean
    foldersFirst: boolean
  }
}

const held = (key: string, { alt = false, shift = false } = {}): HeldChord => ({ key, alt, shift })

export const OS_CONVENTIONS: Readonly<Record<OperatingSystem, OsConventions>> = {
  mac: {
    commandKey: 'metaKey',
    keyJoiner: '',
    deleteKey: '⌫',
    trash: 'Trash',
    inFileManager: 'in Finder',
    thisComputer: 'this Mac',
    computer: 'Computer',
    fileManager: 'Finder',
    showInFileManager: 'Show in Finder',
    files: {
      renameKey: 'Enter',
      trashKey: { withCommandKey: true },
      // The Finder can't cut files. Instead, copied files can be moved when they are pasted.
      moveHereKey: held('V', { alt: true }),
      copyPathKey: held('C', { alt: true }),
      duplicateKey: held('D'),
      hiddenFilesKey: held('.', { shift: true }),
      parentKey: 'CmdOrCtrl+Up',
      macSelection: true,
      foldersFirst: false,
    },
  },
  windows: {
    commandKey: 'ctrlKey',
    keyJoiner: '+',
    deleteKey: 'Delete',
    trash: 'Recycle Bin',
    inFileManager: 'in File Explorer',
    thisComputer: 'this PC',
    computer: 'This PC',
    fileManager: 'File Explorer',
    showInFileManager: 'Show in File Explorer',
    files: {
      renameKey: 'F2',
      trashKey: { withCommandKey: false },
      trashChord: held('D'),
      cutKey: held('X'),
      copyPathKey: held('C', { shift: true }),
      parentKey: 'Alt+Up',
      macSelection: false,
      foldersFirst: true,
    },
  },
  linux: {
    commandKey: 'ctrlKey',
    keyJoiner: '+',
    deleteKey: 'Delete',
    trash: 'Trash',
    inFileManager: 'in your file manager',
    thisComputer: 'this computer',
    computer: 'Computer',
    fileManager: 'File Manager',
    showInFileManager: 'Show in File Manager',
    files: {
      renameKey: 'F2',
      trashKey: { withCommandKey: false },
      cutKey: held('X'),
      hiddenFilesKey: held('H'),
      parentKey: 'Alt+Up',
      macSelection: false,
      foldersFirst: true,
    },
  },
}

/** Returns the system for the name of a process platform. */
export function osOf(platform: string): OperatingSystem {
  return platform === 'darwin' ? 'mac' : platform === 'win32' ? 'windows' : 'linux'
}

/** The process platform of each system. */
export const PLATFORM_OF = { linux: 'linux', mac: 'darwin', windows: 'win32' } as const satisfies Record<OperatingSystem, NodeJS.Platform>

export const osConventionsFor = (platform: string): OsConventions => OS_CONVENTIONS[osOf(platform)]

/** Returns the current system. In a page, this comes from the browser, which runs on the person's computer. */
export function currentOs(): OperatingSystem {
  if (typeof process === 'object' && typeof process.platform === 'string') return osOf(process.platform)
  return /^mac/i.test(navigator.platform) ? 'mac' : /^win/i.test(navigator.platform) ? 'windows' : 'linux'
}

export const isMacOS = () => currentOs() === 'mac'
export const isWindows = () => currentOs() === 'windows'
export const isLinux = () => currentOs() === 'linux'
export const osConventions = (): OsConventions => OS_CONVENTIONS[currentOs()]

export function commandKeyHeld(event: { metaKey: boolean; ctrlKey: boolean }, os = currentOs()): boolean {
  return event[OS_CONVENTIONS[os].commandKey]
}

/** Returns a chord in the notation of menus and `parseAccelerator`. */
export function acceleratorOf({ key, alt, shift }: HeldChord): string {
  return `${alt ? 'Alt+' : ''}${shift ? 'Shift+' : ''}CmdOrCtrl+${key}`
}

/** How many pixels one line of scrolling stands for. */
const WHEEL_LINE_TO_PX = 16
const DELTA_IN_LINES = 1

export function normalizeWheelDeltaPx(event: { deltaMode: number; deltaY: number }, delta = event.deltaY): number {
  return event.deltaMode === DELTA_IN_LINES ? delta * WHEEL_LINE_TO_PX : delta
}
