/** Where the practice softwares that run in a browser are at home, as patterns for `matchesHostPattern`. */
export const WEB_PMS_HOSTS = {
  medesync: String.raw`medesync\.com`,
  clearDent: String.raw`cleardent\.com`,
  curveHero: String.raw`curvehero\.com`,
  curveDental: String.raw`curvedental\.com`,
  denticon: String.raw`denticon\.com`,
  tab32: String.raw`tab32\.com`,
  dentrixAscend: String.raw`dentrixascend\.com`,
  iDentalSoft: String.raw`identalsoft\.com`,
};
