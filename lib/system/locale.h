// What the user's environment says about language and number format.
//
// The process's own locale is never changed. Results are new texts, freed by the caller, or NULL.
#pragma once

#include <cstdint>

extern "C" {

// The locale that numbers are written in ("de_DE.UTF-8"); NULL for the plain C locale.
char* Locale_GetUserNumericLocale();

// The language of messages ("de", "pt_BR"); NULL for one without translations.
char* Locale_GetUserLanguage();

// The text of an errno value in the user's language.
char* Locale_Errno2LocalString(int32_t errorNumber);
}
