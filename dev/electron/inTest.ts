/** Whether a test has started the whole program, and works it through the desk. */
export const inWholeProgramTest = process.env.TARNEL_TEST !== undefined && process.connected === true;
