/** Excel's own formats for a date, and for a date with its time. They follow the region of whoever reads the workbook. */
const [DATE, DATE_AND_TIME] = [14, 22]

/**
 * Says in a workbook's styles how these dates are written in a region. The viewer's component writes them as in the USA everywhere, so that 3 April
 * reads like 4 March.
 */
export function withRegionDates(styles: string, locale: string): string {
  const isUsed = new RegExp(`\\snumFmtId="(?:${DATE}|${DATE_AND_TIME})"`).test(styles)
  if (!isUsed || locale === 'en-US') return styles
  const date = Intl.DateTimeFormat(locale, { day: '2-digit', month: '2-digit', year: 'numeric' })
    .formatToParts()
    .map(({ type, value }) => ({ day: 'dd', month: 'mm', year: 'yyyy' })[type as string] ?? value)
    .join('')
  const formats = `<numFmt numFmtId="${DATE}" formatCode="${date}"/><numFmt numFmtId="${DATE_AND_TIME}" formatCode="${date} h:mm"/>`
  return /<numFmts\b[^>]*[^/]>/.test(styles)
    ? styles.replace('</numFmts>', `${formats}</numFmts>`)
    : styles.replace(/(<styleSheet\b[^>]*>)/, `$1<numFmts count="2">${formats}</numFmts>`)
}
