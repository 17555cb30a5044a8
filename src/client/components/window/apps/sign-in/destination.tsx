/** Says where something goes that the person is about to give. */
export function Destination({ children, origin }: { children: string; origin?: string }) {
  if (!origin) return null
  return (
    <p className="text-xs text-pretty text-muted-foreground">
      {children} <span className="wrap-anywhere text-foreground">{URL.parse(origin)?.host || origin}</span>.
    </p>
  )
}
