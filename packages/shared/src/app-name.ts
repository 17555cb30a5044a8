/** What the app is called, in its windows and in what it writes for people. */
export const APP_NAME = 'Tesselwick'
