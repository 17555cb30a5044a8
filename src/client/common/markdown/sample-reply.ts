/** A long reply with everything that a text can contain, for tests, benchmarks and demo pages. */
export const SAMPLE_REPLY = `With 34 of you, it comes to **€ 227.75 each**. Book the hostel first: its price [holds until 15 January][hostel], as their offer says.[^1]

| What it covers | Each | All 34 |
| :-- | --: | --: |
| Coach, four days | € 96.50 | € 3,281 |
| Hostel with breakfast, three nights | € 114.00 | € 3,876 |
| Entry and city tax | € 17.25 | € 587 |
| **Total** | **€ 227.75** | **€ 7,744** |

## What to settle first

1. Tell the hostel how many *singles* you need. They keep six.
2. Ask [the coach company](https://coaches.example/ghent/offer?seats=49) for 49 seats:
   - the 35-seat coach is full with luggage,
   - the larger one costs \`€ 310\` more in all.

   Both leave from the school.
3. Collect the deposits.

**Still open**

- [x] Dates with the choir in Ghent
- [ ] Insurance, see <https://insurance.example/groups>
- [ ] ~~Ferry~~ Tunnel

> It rained last year, so take the covered seats.
>
> — Marta, after the last tour

### How the price is made

The share of each is the sum over the number who pay:

$$
p = \\frac{c + h \\cdot n + t}{n - g}

\\qquad g = 2
$$

where $$g$$ are the guides, who travel free.

\`\`\`ts title="price.ts"
/** What each person pays, in cents. */
export function share(total: number, people: number, free = 2): number {
  if (people <= free) throw new Error('Nobody pays')
  return Math.ceil(total / (people - free)) // never short

}
\`\`\`

<details>
<summary>The offers in full</summary>

The coach company wrote on **3 December**.

<img src="data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7" width="8" height="8" alt="Logo">

| Seats | Price |
| --- | --- |
| 35 | € 2,971 |
| 49 | € 3,281 |

</details>

Write to [Marta](mailto:marta@choir.example) when it is done; she has the keys.<br>
The hostel answers within a day.[^note]

<img src="data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7" alt="">

That is all for now. The two offers[^1] are in [the folder][folder].

* * *

[hostel]: https://hostel.example/offers/34 "The offer"
[folder]: <https://files.example/Spring tour/>

[^1]: By mail, on 2 December.
[^note]: On weekdays.

    At weekends call [the hostel][hostel] instead.
`
