// The first line of a text file beside the catalog: how its last tidy went, on whichever host.
#pragma once

#include <string>

namespace HrbLib {

class Health {
public:
    Health(const std::string& directory, const std::string& fileName);

    // FALSE when there is no whole line. `reason` is empty for a healthy catalog.
    bool GetHealthStatus(std::string& time, std::string& host, std::string& name,
                         std::string& status, std::string& reason) const;
    // Replaces the line; those below it stay. The reason is only written with "unhealthy".
    void SetHealthStatus(const std::string& name, const std::string& status,
                         const std::string& reason);

private:
    const std::string mPath;
    const std::string mHostName;
};

}  // namespace HrbLib
