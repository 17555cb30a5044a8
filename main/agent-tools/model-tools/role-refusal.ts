/** Told to a task that tries to put up a card which only the chat may put up. */
export const ROLE_REFUSAL =
  'You are a task the chat started, running in the background, where nobody sees a card: the chat asks the user its questions itself. Do your assignment, and end your last message with a needs fence naming what you need from the user, if anything.'

/** Ends a sentence that tells a task which app is missing. */
export const APPS_ARE_THE_CHATS =
  "Apps are the chat's to set up and connect: end your last message with a needs fence that names the app and what for."
