/** The name of the command by which the agent uses apps. */
export const APP_COMMAND = 'tesselwick app'

/** What a task is told when an app needs the person: only the chat can show cards and set up apps. */
export const APPS_ARE_THE_CHATS =
  'Connecting apps is the work of the chat that gave you this task: say in your report which app it needs and why, and go on without it.'
export const APP_SETUP_IS_THE_CHATS =
  'Setting apps up is the work of the chat that gave you this task. Read what you need here, and say in your report what should change.'

/** `isOnlyHere` says that calls still reach the app from the person's other computers. */
export const webAppRefusal = (slug: string, url: string, isOnlyHere: boolean) =>
  `"${slug}" is worked on the web${isOnlyHere ? ' on this computer' : ''}: open ${url} in a tab, where the user's sign-in holds. No call or request reaches it${isOnlyHere ? ' from here. The calls in its guide are for their other computers, so leave them in' : ''}.`
