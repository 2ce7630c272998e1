/**
 * The practice that development and tests run against. Its database and its engine tell of the same people and the
 * same day. Everyone here is invented.
 */

export interface PracticePatient {
  /**
   * Becomes PatNum. Visits, recalls, treatments and notes refer to it by number, and nothing
   * checks that the patient exists.
   */
  id: number;
  firstName: string;
  lastName: string;
  preferredName?: string;
  /** "YYYY-MM-DD"; absent where the practice never asked. */
  dateOfBirth?: string;
  sex: "male" | "female" | "unknown";
  /**
   * Not unique: patients 101 and 111 share one.
   */
  phone?: string;
  email?: string;
  status: "active" | "inactive" | "archived";
  /**
   * contents() writes none of this to the database.
   */
  insurance?: { carrier: string; memberId: string; groupId: string; subscriberName: string };
}

/**
 * The list holds the uneven cases too: 109 has no date of birth and an unknown sex, 106 no phone,
 * 105 a preferred name and an apostrophe in the last name, and 101 and 111 share a last name.
 */
export const PATIENTS: PracticePatient[] = [
  {
    id: 101,
    firstName: "Amélie",
    lastName: "Tremblay",
    dateOfBirth: "1984-03-12",
    sex: "female",
    phone: "(418) 555-0112",
    email: "amelie.tremblay@example.com",
    status: "active",
    insurance: { carrier: "Northlake Mutual", memberId: "NLM 448 201", groupId: "G-1180", subscriberName: "Tremblay" },
  },
  {
    id: 102,
    firstName: "Owen",
    lastName: "Whitford",
    dateOfBirth: "1957-11-02",
    sex: "male",
    phone: "(418) 555-0127",
    status: "active",
  },
  {
    id: 103,
    firstName: "Priya",
    lastName: "Raman",
    dateOfBirth: "1991-07-25",
    sex: "female",
    phone: "(418) 555-0133",
    email: "priya.raman@example.com",
    status: "active",
    insurance: { carrier: "Blue Harbour", memberId: "BH77120", groupId: "MUN-4", subscriberName: "Raman, Priya" },
  },
  {
    id: 104,
    firstName: "Théo",
    lastName: "Bélanger",
    dateOfBirth: "2016-05-30",
    sex: "male",
    phone: "(418) 555-0140",
    status: "active",
  },
  {
    id: 105,
    firstName: "Margaret",
    lastName: "O'Dell",
    preferredName: "Peggy",
    dateOfBirth: "1948-01-19",
    sex: "female",
    phone: "(418) 555-0146",
    status: "active",
  },
  {
    id: 106,
    firstName: "Samuel",
    lastName: "Okafor",
    dateOfBirth: "1979-09-08",
    sex: "male",
    email: "s.okafor@example.com",
    status: "active",
  },
  {
    id: 107,
    firstName: "Jia",
    lastName: "Lin-Moreau",
    dateOfBirth: "2002-12-14",
    sex: "female",
    phone: "(418) 555-0158",
    status: "active",
  },
  {
    id: 108,
    firstName: "Denis",
    lastName: "St-Onge",
    dateOfBirth: "1966-04-04",
    sex: "male",
    phone: "(418) 555-0163",
    status: "active",
    insurance: { carrier: "Northlake Mutual", memberId: "NLM 300 877", groupId: "G-0411", subscriberName: "St-Onge" },
  },
  { id: 109, firstName: "Ruth", lastName: "Abernathy", sex: "unknown", phone: "(418) 555-0171", status: "active" },
  {
    id: 110,
    firstName: "Mateo",
    lastName: "Villaseñor",
    dateOfBirth: "1995-08-21",
    sex: "male",
    phone: "(418) 555-0179",
    status: "active",
  },
  {
    id: 111,
    firstName: "Hanna",
    lastName: "Tremblay",
    dateOfBirth: "2011-02-09",
    sex: "female",
    phone: "(418) 555-0112",
    status: "active",
  },
  {
    id: 112,
    firstName: "Gordon",
    lastName: "Pike",
    dateOfBirth: "1939-06-17",
    sex: "male",
    phone: "(418) 555-0185",
    status: "inactive",
  },
];

interface PracticeProvider {
  id: number;
  abbr: string;
  firstName: string;
  lastName: string;
  /**
   * Becomes IsSecondary, 1 for true and 0 for false.
   */
  hygienist: boolean;
}

/**
 * The order counts: a provider's index, from 0, becomes ItemOrder. Operatories are numbered the
 * same way.
 */
export const PROVIDERS: PracticeProvider[] = [
  { id: 1, abbr: "DrGag", firstName: "Claire", lastName: "Gagnon", hygienist: false },
  { id: 2, abbr: "DrSen", firstName: "Arjun", lastName: "Sen", hygienist: false },
  { id: 3, abbr: "HygLee", firstName: "Nora", lastName: "Leeds", hygienist: true },
];

interface PracticeOperatory {
  id: number;
  name: string;
  abbr: string;
  /**
   * A provider's id. It becomes ProvNum of the visits in this room.
   */
  dentist: number;
  /**
   * Its presence alone makes this a hygiene room: IsHygiene is 1 for the room and for its visits.
   */
  hygienist?: number;
}

export const OPERATORIES: PracticeOperatory[] = [
  { id: 1, name: "Chair 1", abbr: "Ch1", dentist: 1 },
  { id: 2, name: "Chair 2", abbr: "Ch2", dentist: 2 },
  { id: 3, name: "Hygiene", abbr: "Hyg", dentist: 1, hygienist: 3 },
];

export interface PracticeVisit {
  id: number;
  patient: number;
  /** Days from today: 0 is today, -1 yesterday. */
  day: number;
  /** Local time of day, "HH:MM". */
  time: string;
  /**
   * A multiple of five, because the database keeps one X for five minutes: 90 becomes 18. A
   * remainder would be dropped, so 32 would give 6.
   */
  minutes: number;
  /**
   * An id from OPERATORIES. With an unknown one the appointment would get 0 for both of its
   * providers.
   */
  operatory: number;
  procedure: string;
  status: "scheduled" | "completed" | "broken";
}

/**
 * No two visits overlap in one room on the same day: in room 3, visit 202 ends at 09:10 and 204
 * begins at 09:20. Treatments 302 and 305 in the database name visits 212 and 211, so patient and
 * day have to agree there.
 */
export const VISITS: PracticeVisit[] = [
  visit(201, 101, 0, "08:30", 60, 1, "Crown preparation, tooth 26"),
  visit(202, 104, 0, "08:30", 40, 3, "Recall, child"),
  visit(203, 102, 0, "09:00", 50, 2, "Root canal, tooth 14"),
  visit(204, 111, 0, "09:20", 40, 3, "Recall, child"),
  visit(205, 103, 0, "10:00", 30, 1, "Composite filling, tooth 36"),
  visit(206, 105, 0, "10:30", 60, 3, "Scaling and periodontal check"),
  visit(207, 106, 0, "11:00", 30, 2, "Emergency, pain upper right"),
  visit(208, 107, 0, "13:00", 20, 1, "Wisdom teeth consultation"),
  visit(209, 108, 0, "14:00", 90, 2, "Bridge, teeth 44 to 46"),
  visit(210, 109, 0, "15:30", 30, 1, "New patient examination"),
  visit(211, 110, -1, "09:00", 60, 3, "Scaling", "completed"),
  visit(212, 102, -7, "14:30", 30, 2, "Examination", "completed"),
  visit(213, 112, -30, "11:00", 30, 1, "Examination", "broken"),
  visit(214, 110, 1, "10:00", 40, 1, "Composite filling, tooth 24"),
  visit(215, 101, 14, "08:30", 30, 1, "Crown seating, tooth 26"),
];

function visit(
  id: number,
  patient: number,
  day: number,
  time: string,
  minutes: number,
  operatory: number,
  procedure: string,
  status: PracticeVisit["status"] = "scheduled",
): PracticeVisit {
  return { id, patient, day, time, minutes, operatory, procedure, status };
}

/** The calendar day that lies so many days from today, "YYYY-MM-DD". */
export function dayFromToday(days: number): string {
  // Read anew at each call, so the same offset gives another day once midnight has passed.
  const date = new Date();
  // setDate carries over the ends of months: on 3 March of a common year, -7 asks for day -4,
  // which is 24 February. It moves by calendar days rather than by 24 hours, so a clock change
  // doesn't shift the result.
  date.setDate(date.getDate() + days);
  const two = (n: number) => String(n).padStart(2, "0");
  // Put together from local parts, because toISOString() would give the day in UTC, which can be
  // another one. getMonth() counts from 0, hence the 1.
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}
