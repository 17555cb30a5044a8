/** The app's name, in its windows and in texts that it writes for people. */
export const APP_NAME = 'Tesselwick'
