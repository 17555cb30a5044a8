/** Marks the address of a page that is open for editing. Its value is different each time, so that the browser never uses a cached page. */
export const PAGE_EDIT_PARAM = 'tesselwick-page-edit'

const PARAM = `${PAGE_EDIT_PARAM}=[\\w-]*`
const FIRST_OF_MORE = new RegExp(`\\?${PARAM}&`, 'g')
const ANY = new RegExp(`[?&]${PARAM}`, 'g')

/** Removes the parameter from all addresses in a text. */
export const withoutPageEditParam = (text: string): string =>
  text.includes(PAGE_EDIT_PARAM) ? text.replace(FIRST_OF_MORE, '?').replace(ANY, '') : text
