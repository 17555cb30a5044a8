/*
 * Recognizes one chord in a key event: the system's command key and Shift with the letter A,
 * without Alt.
 */
import { commandKeyHeld } from '../../../shared/os-conventions.ts'
import { letterOf } from '../../../shared/accelerators.ts'

type Keys = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'key' | 'keyCode' | 'metaKey' | 'shiftKey'>

/** Whether an event is `ASK_SHORTCUT`. */
export const isCommentChord = (event: Keys): boolean => commandKeyHeld(event) && event.shiftKey && !event.altKey && letterOf(event) === 'a'
