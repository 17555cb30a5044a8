/** The editing commands behind these shortcuts in the menus of macOS. A key sent by a program has no effect by itself. */
const MAC_COMMAND_CHORDS: Readonly<Record<string, string>> = {
  'Meta+KeyA': 'selectAll',
  'Meta+KeyC': 'copy',
  'Meta+KeyX': 'cut',
  'Meta+KeyZ': 'undo',
  'Shift+Meta+KeyZ': 'redo',
  'Meta+ArrowLeft': 'moveToBeginningOfLine',
  'Meta+ArrowRight': 'moveToEndOfLine',
  'Meta+ArrowUp': 'moveToBeginningOfDocument',
  'Meta+ArrowDown': 'moveToEndOfDocument',
  'Shift+Meta+ArrowLeft': 'moveToBeginningOfLineAndModifySelection',
  'Shift+Meta+ArrowRight': 'moveToEndOfLineAndModifySelection',
  'Shift+Meta+ArrowUp': 'moveToBeginningOfDocumentAndModifySelection',
  'Shift+Meta+ArrowDown': 'moveToEndOfDocumentAndModifySelection',
  'Meta+Backspace': 'deleteToBeginningOfLine',
}
const COMMAND_BEARING_TYPES = new Set(['keyDown', 'rawKeyDown'])
const [ALT, CTRL, META, SHIFT] = [1, 2, 4, 8]

type KeyParams = { type?: string; code?: string; modifiers?: number; commands?: unknown }

/** Makes an agent's shortcuts edit text on a Mac as the person's would. */
export function withMacEditingCommands(method: string, params: object, platform: NodeJS.Platform = process.platform): object {
  const { code = '', commands, modifiers = 0, type = '' } = params as KeyParams
  if (platform !== 'darwin' || method !== 'Input.dispatchKeyEvent' || commands !== undefined || !COMMAND_BEARING_TYPES.has(type))
    return params
  // Agents know this shortcut from other systems.
  if (modifiers === CTRL && code === 'KeyA') return { ...params, commands: ['selectAll'] }
  if (!(modifiers & META) || modifiers & (CTRL | ALT)) return params
  const chord = `${modifiers & SHIFT ? 'Shift+' : ''}Meta+${code}`
  return Object.hasOwn(MAC_COMMAND_CHORDS, chord) ? { ...params, commands: [MAC_COMMAND_CHORDS[chord]] } : params
}
