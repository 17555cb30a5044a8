/** The region that the person's system is set to, such as "DE"; by it, windows write dates and numbers. */
export function systemRegion(environment: Record<string, string | undefined> = process.env): string | undefined {
  // On Linux, how times are written may be set apart from the language.
  const name = environment.LC_ALL || environment.LC_TIME || environment.LANG || ''
  const region = /^[a-z]{2,3}_([A-Z]{2})\b/.exec(name)?.[1]
  return region ?? new Intl.Locale(Intl.DateTimeFormat().resolvedOptions().locale).region
}
