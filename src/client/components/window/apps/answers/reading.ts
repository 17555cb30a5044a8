import { useEffect } from 'react'

/** The record that the person has open on an app's page, and the read that fetches it, with its arguments as JSON text. */
export type Reading = { title: string; tool: string; args: string }
export type OnReading = (reading?: Reading) => void

/** Tells what is read for as long as the caller shows it. */
export function useReportReading(onReading: OnReading | undefined, reading: Reading | null | undefined): void {
  const told = JSON.stringify(reading ?? null)
  useEffect(() => {
    const now = JSON.parse(told) as Reading | null
    if (!onReading || !now) return undefined
    onReading(now)
    return () => onReading()
  }, [onReading, told])
}
