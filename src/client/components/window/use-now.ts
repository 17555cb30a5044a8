import { useEffect, useState } from 'react'

const MINUTE_MS = 60_000

/** The time for a whole list, renewed each minute: rows that take their ages and day headings from it agree with each other. */
export function useNow(): Date {
  const [now, setNow] = useState(() => new Date())
  useEffect(() => {
    const timer = setInterval(() => setNow(new Date()), MINUTE_MS)
    return () => clearInterval(timer)
  }, [])
  return now
}
