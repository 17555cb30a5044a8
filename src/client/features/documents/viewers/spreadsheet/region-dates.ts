/** Excel's own formats for a date, and for a date with its time. They follow the region of whoever reads the workbook. */
const [DATE, DATE_AND_TIME] = [14, 22]

/** Its day and month have one digit, so that it shows which regions write a zero before them. */
const THIRD_OF_APRIL = new Date(2026, 3, 3)

/**
 * Says in a workbook's styles how these dates are written in a region, unless the workbook does. The viewer's component would write 3 April as
 * 04-03-26 everywhere.
 */
export function withRegionDates(styles: string, locale: string): string {
  if (!new RegExp(`\\snumFmtId="(?:${DATE}|${DATE_AND_TIME})"`).test(styles)) return styles
  const date = Intl.DateTimeFormat(locale)
    .formatToParts(THIRD_OF_APRIL)
    .map(({ type, value }) => (type === 'literal' ? value : type.charAt(0).repeat(value.length)))
    .join('')
  const formats = `<numFmt numFmtId="${DATE}" formatCode="${date}"/><numFmt numFmtId="${DATE_AND_TIME}" formatCode="${date} h:mm"/>`
  // The last one counts.
  return /<numFmts\b[^>]*[^/]>/.test(styles)
    ? styles.replace(/<numFmts\b[^>]*>/, `$&${formats}`)
    : styles.replace(/(<styleSheet\b[^>]*>)/, `$1<numFmts count="2">${formats}</numFmts>`)
}
