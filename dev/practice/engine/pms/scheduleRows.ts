// The practice's schedule as the engine reads it off the screen.
import { dayFromToday, OPERATORIES, PATIENTS, PROVIDERS, type PracticeVisit, VISITS } from "../../day.ts";
import { fullName } from "../popularTask.ts";

export function visitsBetween(from: string, to: string): PracticeVisit[] {
  return VISITS.filter(({ day }) => dayFromToday(day) >= from && dayFromToday(day) <= to);
}

/** The grid shows no patient's number. */
export function calendarRow({ patient: id, day, time, minutes, operatory, procedure, status }: PracticeVisit) {
  const patient = PATIENTS.find((one) => one.id === id);
  const column = OPERATORIES.find((one) => one.id === operatory);
  const provider = PROVIDERS.find((one) => one.id === (column?.hygienist ?? column?.dentist));
  const hour = Number(time.slice(0, 2));
  return {
    date: dayFromToday(day),
    appt_time: `${hour % 12 || 12}${time.slice(2)} ${hour < 12 ? "am" : "pm"}`,
    duration_minutes: minutes,
    patient_name: patient ? fullName(patient) : "",
    reason: procedure,
    provider: `${provider?.firstName} ${provider?.lastName}`,
    status,
  };
}
