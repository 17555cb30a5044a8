/** Marks the address at which a page is open for editing. Each time it has another value, so that no copy of the page is kept. */
export const PAGE_EDIT_PARAM = 'tesselwick-page-edit'

const PARAM = `${PAGE_EDIT_PARAM}=[\\w-]*`
const FIRST_OF_MORE = new RegExp(`\\?${PARAM}&`, 'g')
const ANY = new RegExp(`[?&]${PARAM}`, 'g')

/** The text with every address in it as it is when nobody edits the page. */
export const withoutPageEditParam = (text: string): string =>
  text.includes(PAGE_EDIT_PARAM) ? text.replace(FIRST_OF_MORE, '?').replace(ANY, '') : text
