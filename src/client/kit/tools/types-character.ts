type PressedKey = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'getModifierState' | 'key' | 'metaKey'>

/**
 * Whether a key types a character, rather than being a shortcut or a key with a name. On some keyboards the right Alt key types characters,
 * and may be reported as Ctrl and Alt.
 */
export const typesCharacter = (event: PressedKey): boolean =>
  Array.from(event.key).length === 1 && (event.getModifierState('AltGraph') || !(event.altKey || event.ctrlKey || event.metaKey))
