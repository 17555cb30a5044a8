/** Makes a text safe between the tags of HTML, XML and the markup of notifications. */
export const escapeMarkup = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
