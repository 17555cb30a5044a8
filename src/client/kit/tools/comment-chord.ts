import { commandKeyHeld } from '../../../shared/os-conventions.ts'

type Keys = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'key' | 'metaKey' | 'shiftKey'>

/** Whether an event is `ASK_SHORTCUT`. */
export const isCommentChord = (event: Keys): boolean =>
  commandKeyHeld(event) && event.shiftKey && !event.altKey && event.key.toLowerCase() === 'a'
